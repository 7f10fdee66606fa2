/** An id that begins with "_" stands for no company. */
export const companyPath = (id: string) =>
  id && !id.startsWith('_') ? `/admin/companies/${encodeURIComponent(id)}` : undefined;

export const userPath = (id: string) => `/admin/users/${encodeURIComponent(id)}`;
