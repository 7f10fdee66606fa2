import { join } from 'node:path';
import './access-tables.ts';
import './tables.ts';
import { Database } from './database.ts';
import { deliverEvents } from './events.ts';
import { FileStore } from './files.ts';
import { resumeJobs } from './jobs.ts';
import { forgetOldOperations } from './operations.ts';
import { Tokens } from './tokens.ts';

/** One data folder and what works on it. Several can live in one process, as in tests. */
export class Service {
  readonly db: Database;
  readonly files: FileStore;
  readonly tokens: Tokens;
  readonly dataFolder: string;
  closed = false;
  #delivery = Promise.resolve();

  constructor(dataFolder: string) {
    this.dataFolder = dataFolder;
    this.db = new Database(dataFolder);
    this.files = new FileStore(join(dataFolder, 'files'), this.db);
    this.tokens = new Tokens(this.db);
  }

  /** Takes up what an earlier run left unfinished. */
  resume() {
    forgetOldOperations(this.db);
    this.deliver();
    resumeJobs(this);
  }

  /** Hands on the events of finished changes, one delivery at a time. */
  deliver() {
    this.#delivery = this.#delivery
      .then(() => (this.closed ? undefined : deliverEvents(this)))
      .catch((error) => console.error('[events]', error));
    return this.#delivery;
  }

  close() {
    this.closed = true;
    this.db.close();
  }
}
