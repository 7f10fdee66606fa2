import './companies.ts';
import './devices.ts';
import './maintenance.ts';
import './people.ts';
import './usage.ts';
import './users.ts';
