import './contacts.ts';
import './context.ts';
import './former-recipients.ts';
import './sharing.ts';
import './workflows.ts';
