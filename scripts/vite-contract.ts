import { parseSync, type Plugin } from 'vite';

type Node = { type: string; start: number; end: number; name?: string } & Record<string, unknown>;

/**
 * The page takes addresses and types from the contract; who may call and what records look like is the
 * service's business. So the page carries neither the schema library nor requests that it never makes.
 */
export function contractWithoutSchemas(): Plugin {
  return {
    name: 'velmora-contract',
    enforce: 'pre',
    applyToEnvironment: (environment) => environment.name === 'client' && !process.env.VITEST,
    resolveId: (id) => (id === 'typebox' ? '\0no-schemas' : undefined),
    load: (id) =>
      id === '\0no-schemas'
        ? `const nothing = new Proxy({}, { get: (target, name) => typeof name === 'string' && name !== 'then' ? () => ({ properties: nothing }) : undefined });
export default nothing;`
        : undefined,
    transform: {
      order: 'post',
      filter: { id: { include: /\/contract\/[\w-]+\.ts$/, exclude: /\/endpoint\.ts$/ } },
      handler: (code, id) => ({
        code: slim(parseSync(id, code).program as unknown as Node, code),
        map: null
      })
    }
  };
}

/** The code of a node without schemas, its calls marked as harmless to leave out. */
function slim(node: Node, code: string): string {
  if (node.type === 'CallExpression') {
    const callee = node.callee as Node;
    if (callee.type === 'MemberExpression' && (callee.object as Node).name === 'Type') return 'Type';
    if (callee.name === 'endpoint') {
      const [method, path, shape] = node.arguments as [Node, Node, Node];
      return `/* @__PURE__ */ endpoint(${slim(method, code)}, ${slim(path, code)}, ${slimShape(shape, code)})`;
    }
  }
  let [text, place] = ['', node.start];
  for (const child of childrenOf(node)) {
    // `{ name }` holds the same text twice.
    if (child.start < place) continue;
    text += code.slice(place, child.start) + slim(child, code);
    place = child.end;
  }
  return (node.type === 'CallExpression' ? '/* @__PURE__ */ ' : '') + text + code.slice(place, node.end);
}

/** What the page reads of a request's shape. It has to stand there itself, and not in a part that several share. */
const readByPage = /\b(answer: Bytes|isRepeatable: true)\b/g;
const slimShape = (shape: Node, code: string) =>
  `{ ${(code.slice(shape.start, shape.end).match(readByPage) ?? []).join(', ')} }`;

const childrenOf = (node: Node) =>
  Object.values(node)
    .flat()
    .filter((child): child is Node => typeof (child as Node | null)?.type === 'string')
    .sort((a, b) => a.start - b.start);
