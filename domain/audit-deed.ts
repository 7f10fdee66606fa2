/** What a call changes, by its address; the first that fits counts. */
const subjects = [
  [/^\/features\/api-keys\b/, 'apiKey'],
  [/^\/features\/webhooks\b/, 'webhook'],
  [/^\/oauth\/authorization\//, 'assistant'],
  [/\/integration-workflows\b/, 'integrationWorkflow'],
  [/\/microsoft365\/|^\/oauth\/microsoft\//, 'microsoft365'],
  [/\/peppol\//, 'peppol'],
  [/\/sap\//, 'sap'],
  [/\/asset-assurance\//, 'portfolio'],
  [/^\/email\/(inboxes|oauth)\b/, 'mailbox'],
  [/^\/email\/.*\brules\b/, 'mailRule'],
  [/^\/email\//, 'mail'],
  [/\/accountant\b|accountant-delivery|^\/knjigovodja\/|\/knjigovodje\b/, 'accountant'],
  [/\/bank-accounts/, 'bankAccount'],
  [/\/(users|invitations)\b|\/(change|remove)\/user$|^\/scim\/|^\/admin\/access$/, 'member'],
  [/\/roles\b/, 'role'],
  [/^\/admin\/companies\/[^/]+\/jobs\//, 'documentJob'],
  [/^\/admin\/boards\b/, 'salesBoard'],
  [/^\/admin\/release-policies\b/, 'releasePolicy'],
  [/^\/admin\/reports\b/, 'problemReport'],
  [/^\/admin\/search-index\b/, 'searchIndex'],
  [/\/exports$/, 'dataExport'],
  [/\/inventory\/(settings|biznisoft|sync)\b/, 'biznisoft'],
  [/\/inventory\/warehouses/, 'warehouse'],
  [/\/inventory\//, 'stock'],
  [/\/invoice-style$/, 'invoiceStyle'],
  [/\/numbering$/, 'numbering'],
  [/\/invoice-template/, 'invoiceTemplate'],
  [/\/(incoming-)?invoices?\b/, 'invoice'],
  [/\/ap\//, 'payable'],
  [/^\/fiscal-receipts\//, 'receipt'],
  [/^\/company\/item/, 'article'],
  [/^\/company\/partner/, 'partner'],
  [/\/calendar\//, 'calendar'],
  [/\/notes\b/, 'note'],
  [/\/addresses/, 'address'],
  [/despatch|receipt-advice/, 'despatch'],
  [/\/delovodnik\b/, 'registry'],
  [/\/deadlines\//, 'deadline'],
  [
    /^\/archive\/|\/(archive-review|arhivska-knjiga|interni-ak|zapisnici|storage-|document-(sub)?groups)/,
    'archive'
  ],
  [/^\/drive\/(deleted-)?workspaces|^\/oauth\/google\//, 'drive'],
  [/^\/drive\//, 'file'],
  [/^\/share\//, 'share'],
  [/\/(sef|exchange)\b/, 'exchange'],
  [/\/notifications\b/, 'notifications'],
  [/\/(settings|logo|mine)$|^\/admin\/companies\b/, 'company'],
  // What people do with their own accounts stands in no company's log.
  [/^\/user\/(login|oauth)\b/, 'signIn'],
  [/^\/user\/logout$/, 'signOut'],
  [/^\/user\/password-links\b/, 'password'],
  [/^\/user\/(two-factor|recovery-codes|trusted-devices|sessions)\b/, 'accountSecurity'],
  [/^\/user\//, 'account']
] as const satisfies [RegExp, string][];

/** What an operator has done with a whole company. Its entry keeps such a word where others keep a name. */
const operatorDeeds = [
  ...(['companyDisabled', 'companyEnabled', 'regionRs', 'regionEu'] as const),
  ...(['invoicingOn', 'invoicingOff', 'despatchOn', 'despatchOff'] as const),
  ...(['refilingStarted', 'reindexStarted', 'ocr-retryStarted'] as const),
  ...(['inventoryOn', 'inventoryOff', 'asset_assuranceOn', 'asset_assuranceOff'] as const)
];
export type OperatorDeed = (typeof operatorDeeds)[number];

/** These words say by themselves what was done. */
export const saysDeed = (kind: string) => ['signIn', 'signOut', ...operatorDeeds].includes(kind);

const names = [
  ...['name', 'firm_name', 'title', 'username', 'login', 'invoice_number', 'storno_number', 'url'],
  ...['broj', 'broj_otpremnice', 'receipt_advice_number']
];

type Deed = { path: string; subject: string; details: unknown };

/** On what something was done, with the name that it had, or else got. The log and its export put it into words. */
export function readDeed({ path, subject, details }: Deed) {
  const deed = path.startsWith('/admin/companies/') && operatorDeeds.find((known) => known === subject);
  if (deed) return { kind: deed, name: '' };
  const sent = (typeof details === 'object' && details ? details : {}) as Record<string, unknown>;
  const form = { ...sent, ...(sent.form as object | undefined) } as typeof sent;
  const given = names.map((key) => form[key]).find((value) => typeof value === 'string' && value);
  return {
    kind: subjects.find(([pattern]) => pattern.test(path))?.[1],
    name: subject || ((given ?? '') as string)
  };
}
