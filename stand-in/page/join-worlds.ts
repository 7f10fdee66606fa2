type Callable = (...values: unknown[]) => unknown;
type Outcome = { value: unknown } | { failure: string };

/**
 * Preload script and page share a document but no objects. Events pass between the two at once, and
 * what they carry is copied; a function stays where it is and is called by its number.
 * Both sides get this function as text, so it uses nothing from outside itself.
 */
export function joinWorlds(here: string, there: string) {
  const lentFunctions: Callable[] = [];
  const awaited = new Map<number, PromiseWithResolvers<unknown>>();
  let lastPromise = 0;
  let outcome: Outcome;

  const tell = (message: object) => dispatchEvent(new CustomEvent(there, { detail: message }));

  function lend(value: unknown): unknown {
    if (typeof value === 'function') return { $function: lentFunctions.push(value as Callable) - 1 };
    if (value instanceof Promise) {
      const promise = ++lastPromise;
      value.then(
        (result) => tell({ promise, value: lend(result) }),
        (error) => tell({ promise, failure: messageOf(error) })
      );
      return { $promise: promise };
    }
    return mapMembers(value, lend);
  }

  function take(value: unknown): unknown {
    const { $function, $promise } = (value ?? {}) as { $function?: number; $promise?: number };
    if ($function !== undefined) return (...values: unknown[]) => call($function, values);
    if ($promise !== undefined) {
      const promise = Promise.withResolvers();
      awaited.set($promise, promise);
      return promise.promise;
    }
    return mapMembers(value, take);
  }

  /** Everything but plain objects and lists passes as it is, and the event copies it. */
  function mapMembers(value: unknown, change: (member: unknown) => unknown) {
    if (Array.isArray(value)) return value.map(change);
    if (typeof value !== 'object' || value === null || Object.getPrototypeOf(value) !== Object.prototype) {
      return value;
    }
    return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, change(member)]));
  }

  function call(number: number, values: unknown[]) {
    tell({ call: number, values: values.map(lend) });
    if ('failure' in outcome) throw new Error(outcome.failure);
    return take(outcome.value);
  }

  function settle(number: number, result: Outcome) {
    const promise = awaited.get(number);
    awaited.delete(number);
    if ('failure' in result) promise?.reject(new Error(result.failure));
    else promise?.resolve(take(result.value));
  }

  function answer(number: number, values: unknown[]): Outcome {
    try {
      return { value: lend(lentFunctions[number]!(...values.map(take))) };
    } catch (error) {
      return { failure: messageOf(error) };
    }
  }

  function define(name: string, members: unknown) {
    Object.defineProperty(window, name, { value: freeze(take(members)), enumerable: true });
  }

  function freeze(value: unknown): unknown {
    if (typeof value === 'object' && value !== null) Object.values(value).forEach(freeze);
    return Object.freeze(value);
  }

  const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

  addEventListener(here, (event) => {
    const { detail } = event as CustomEvent;
    if ('define' in detail) define(detail.define, detail.members);
    else if ('call' in detail) tell({ outcome: answer(detail.call, detail.values) });
    else if ('promise' in detail) settle(detail.promise, detail);
    else outcome = detail.outcome;
  });

  return {
    exposeInMainWorld: (name: string, members: unknown) => void tell({ define: name, members: lend(members) })
  };
}
