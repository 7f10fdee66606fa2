import './members.ts';
import './new-members.ts';
import './role-drives.ts';
import './roles.ts';
import './tables.ts';
