import { addSellable, changeSellable, listSellables, type Sellable } from '#contract/sellables.ts';
import type { Body } from '#contract/endpoint.ts';
import { apiClient } from '#core/http.ts';
import type { RecordCalls } from '#core/record-writer.ts';

export type ArticleToSave = Omit<Body<typeof addSellable>, 'operation_id'>;

/** How an article is written, whether in the catalogue or beside an invoice. */
export const articleCalls: RecordCalls<ArticleToSave, Sellable> = {
  create: (body) => apiClient.call(addSellable, { body }),
  update: (id, body) => apiClient.call(changeSellable, { body: { ...body, id } })
};

/** As it stands now. */
export const readArticle = async (id: string) =>
  (await apiClient.call(listSellables)).find((article) => article.id === id);
