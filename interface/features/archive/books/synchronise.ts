/*
 * Starts the server's job that brings a book up to date, then asks for its status until it ends.
 */
import { syncArchiveBook } from '#contract/archive-books.ts';
import { getJob } from '#contract/jobs.ts';
import { apiClient } from '#core/http.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';

/**
 * Milliseconds between an answer and the next question.
 */
const pause = 300;

/** Waits until the book is up to date with the archived documents. */
export async function synchronise(bookId: string) {
  const { job_id: jobId } = await apiClient.call(syncArchiveBook, {
    body: { id: bookId, company_id: readPersistedKey('company_id') ?? '' }
  });
  for (;;) {
    const { status, logs } = await apiClient.call(getJob, { params: { jobId } });
    if (status === 'completed') return;
    // The last line of the job's log says what went wrong; without one the message is the bare
    // status.
    if (status === 'failed' || status === 'cancelled') throw new Error(logs.at(-1)?.message ?? status);
    await new Promise((resolve) => setTimeout(resolve, pause));
  }
}
