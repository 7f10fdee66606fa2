import { join } from 'node:path';
import './access-tables.ts';
import './tables.ts';
import { writeCollected } from './counting.ts';
import { Database } from './database.ts';
import './ending.ts';
import { FileStore } from './files.ts';
import { JobQueue } from './jobs.ts';
import { Tokens } from './tokens.ts';

/** One data folder and what works on it. Several can live in one process, as in tests. */
export class Service {
  readonly db: Database;
  readonly files: FileStore;
  readonly tokens: Tokens;
  readonly dataFolder: string;
  /** Of pages elsewhere that work with this service; links in its mails may lead there. */
  readonly pageOrigins: string[] = [];
  /** Where it listens on this machine. */
  port = 0;
  /** The port of the page beside it, known as soon as the service listens. */
  pagePort = 0;
  readonly #jobs: JobQueue;
  closed = false;

  constructor(dataFolder: string) {
    this.dataFolder = dataFolder;
    this.db = new Database(dataFolder);
    this.files = new FileStore(join(dataFolder, 'files'), this.db);
    this.tokens = new Tokens(this.db);
    this.#jobs = new JobQueue(this);
  }

  /** Takes up what an earlier run left unfinished. */
  resume() {
    this.files.resume();
    this.#jobs.resume();
  }

  close() {
    this.closed = true;
    this.#jobs.close();
    writeCollected(this.db);
    this.db.close();
  }
}
