import './companies.ts';
import './maintenance.ts';
import './people.ts';
import './users.ts';
