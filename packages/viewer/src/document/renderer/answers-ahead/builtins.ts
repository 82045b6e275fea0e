// What the renderer's scripts use of JavaScript and Node 20 lacks. Browsers and later Nodes have it.

const iteratorPrototype = Object.getPrototypeOf(Object.getPrototypeOf([].values()));

const MISSING: readonly (readonly [owner: object, functions: Readonly<Record<string, unknown>>])[] = [
  [globalThis, { Iterator: Object.assign(() => {}, { prototype: iteratorPrototype }) }],
  [
    iteratorPrototype,
    {
      // As a generator it takes a value only when the next match is asked for.
      *filter(this: Iterable<unknown>, test: (value: unknown) => boolean) {
        for (const value of this) if (test(value)) yield value;
      },
      // Reads the iterator to its end before testing, so it has to be finite.
      find(this: Iterable<unknown>, test: (value: unknown) => boolean) {
        return [...this].find(test);
      },
      some(this: Iterable<unknown>, test: (value: unknown) => boolean) {
        return [...this].some(test);
      },
    },
  ],
  [
    Promise,
    {
      // Being async, it turns an error that the action throws at once into a rejection.
      try: async (action: (...args: unknown[]) => unknown, ...args: unknown[]) => action(...args),
      withResolvers() {
        const capability: Record<string, unknown> = {};
        // The promise calls this function immediately, so both functions are set before the
        // return.
        capability.promise = new Promise((resolve, reject) => Object.assign(capability, { resolve, reject }));
        return capability;
      },
    },
  ],
  ...[Map, WeakMap].map(
    ({ prototype }) =>
      [
        prototype,
        {
          getOrInsertComputed(this: Map<unknown, unknown>, key: unknown, compute: (key: unknown) => unknown) {
            // Asks `has`, so that a stored undefined counts as present and isn't computed again.
            if (!this.has(key)) this.set(key, compute(key));
            return this.get(key);
          },
        },
      ] as const,
  ),
  [URL, { parse: (address: string, base?: string) => (URL.canParse(address, base) ? new URL(address, base) : null) }],
  [Math, { sumPrecise: (values: Iterable<number>) => [...values].reduce((sum, value) => sum + value, 0) }],
  [
    Uint8Array.prototype,
    {
      toHex(this: Uint8Array) {
        return Buffer.from(this).toString("hex");
      },
    },
  ],
  [
    ArrayBuffer.prototype,
    {
      transferToFixedLength(this: ArrayBuffer, length: number) {
        return this.slice(0, length);
      },
    },
  ],
];

for (const [owner, functions] of MISSING) {
  for (const [name, value] of Object.entries(functions)) {
    // What the platform has, inherited or own, stays. Properties defined this way aren't
    // enumerable, so `for...in` loops don't meet them.
    if (!(name in owner)) Object.defineProperty(owner, name, { value, configurable: true, writable: true });
  }
}
