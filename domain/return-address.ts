const actsHere = /^(javascript|data|blob|file|vbscript):$/;

/** Whether a browser may be sent on to an address that a stranger has named: a page elsewhere, or a program. */
export const leadsAway = (address: string) =>
  URL.canParse(address) && !actsHere.test(new URL(address).protocol);
