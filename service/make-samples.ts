import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { addSamples } from './samples.ts';
import { Service } from './core/service.ts';
// With the tables of all features, as whoever starts on these data has them.
import './start.ts';

// `node make-samples.ts FOLDER` leaves sample data in FOLDER/filled, whole or not at all.
const folder = process.argv[2]!;
const draft = join(folder, 'draft');
const service = new Service(draft);
await addSamples(service);
service.close();
await rename(draft, join(folder, 'filled'));
process.exit();
