/** What the renderer takes for granted and the oldest Node that we support lacks: import it before the renderer. */
const missing: readonly (readonly [object, string, unknown])[] = [
  [
    Promise,
    "withResolvers",
    () => {
      let settle = {};
      // The function given to a promise runs at once, so both callbacks are there before they are
      // spread into the result.
      const promise = new Promise((resolve, reject) => {
        settle = { resolve, reject };
      });
      return { promise, ...settle };
    },
  ],
  [Promise, "try", async (work: (...given: unknown[]) => unknown, ...given: unknown[]) => work(...given)],
  [
    Map.prototype,
    "getOrInsert",
    function (this: Map<unknown, unknown>, key: unknown, value: unknown) {
      // Asks has and not get, so that a key stored with undefined keeps its value.
      if (!this.has(key)) this.set(key, value);
      return this.get(key);
    },
  ],
  [
    Map.prototype,
    "getOrInsertComputed",
    function (this: Map<unknown, unknown>, key: unknown, make: (key: unknown) => unknown) {
      // The value is made only for a key that is lacking, as making it may be costly or have
      // effects.
      if (!this.has(key)) this.set(key, make(key));
      return this.get(key);
    },
  ],
  [
    Uint8Array.prototype,
    "toHex",
    function (this: Uint8Array) {
      return Buffer.from(this).toString("hex");
    },
  ],
  [
    Uint8Array.prototype,
    "toBase64",
    function (this: Uint8Array) {
      return Buffer.from(this).toString("base64");
    },
  ],
  [
    ArrayBuffer.prototype,
    "transferToFixedLength",
    function (this: ArrayBuffer, length = this.byteLength) {
      // A shorter length cuts the bytes off, and a longer one leaves zeros behind them.
      const moved = new Uint8Array(length);
      moved.set(new Uint8Array(this).subarray(0, length));
      return moved.buffer;
    },
  ],
  [Uint8Array, "fromBase64", (text: string) => new Uint8Array(Buffer.from(text, "base64"))],
  [Math, "sumPrecise", (numbers: Iterable<number>) => [...numbers].reduce((sum, number) => sum + number, 0)],
];

// Runs on import. What Node already has stays untouched, and the additions aren't enumerable, so
// for-in loops don't meet them.
for (const [owner, name, value] of missing) {
  if (!(name in owner)) Object.defineProperty(owner, name, { value, configurable: true, writable: true });
}
