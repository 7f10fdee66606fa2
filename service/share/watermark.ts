import type * as marking from './marking.ts';
import { inThreads } from '../core/workers.ts';

const { mark } = inThreads<typeof marking>(new URL('./marking.ts', import.meta.url));
export { mark };

export const canBeMarked = (type: string) => /^(application\/pdf|image\/(png|jpeg|webp))$/.test(type);
