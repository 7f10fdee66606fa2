import './contacts.ts';
import './context.ts';
import './following.ts';
import './sharing.ts';
import './triggers.ts';
import './workflows.ts';
