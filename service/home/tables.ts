import { defineTables } from '../core/database.ts';
import '../invoices/tables.ts';

/** The home asks what has changed of late, whichever invoice it was. */
defineTables('home', ['CREATE INDEX invoice_events_by_time ON invoice_events (event_at);']);
