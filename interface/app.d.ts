declare module 'virtual:messages/*' {
  const catalogue: Record<string, string>;
  export default catalogue;
}

/** Where the hosted service answers, fixed when the page is built; empty for the page's own address. */
declare const __API_URL__: string;
declare const __WS_URL__: string;
/** Where the public registers answer, fixed when the page is built; empty for the service's look-alikes. */
declare const __REGISTERS__: { companies: string; publicFunds: string };
