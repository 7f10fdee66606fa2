import './contacts.ts';
import './context.ts';
import './sharing.ts';
import './workflows.ts';
