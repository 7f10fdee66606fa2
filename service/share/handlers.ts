import './folder-handlers.ts';
import './leaving.ts';
import './link-handlers.ts';
import './public-handlers.ts';
import './received-handlers.ts';
import './tables.ts';
