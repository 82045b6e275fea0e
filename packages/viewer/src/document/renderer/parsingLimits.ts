/** The renderer lets the character map of one font grow to 16 million codes: half a minute, and more than a gigabyte. */
const MAX_CODES = 1_048_576;

/** Composite glyphs that name one another can ask for billions of parts. */
const MAX_GLYPH_PARTS = 1024;

/**
 * Has the renderer's parsing end within seconds for fonts made to stall it. It goes on without a character map or a
 * glyph that fails.
 */
export function limitParsing(): void {
  const setEntry = Map.prototype.set;
  Map.prototype.set = function (key, value) {
    if (this.size >= MAX_CODES && typeof value === "string") throw new RangeError("Too many codes in a character map");
    return setEntry.call(this, key, value);
  };

  // While it builds an outline, the renderer adds the data of each part to the set of those that it is in.
  const addValue = Set.prototype.add;
  const parts = new WeakMap<Set<unknown>, number>();
  Set.prototype.add = function (value) {
    if (value instanceof Uint8Array) {
      const count = (parts.get(this) ?? 0) + 1;
      if (count > MAX_GLYPH_PARTS) throw new RangeError("Too many parts in a glyph");
      parts.set(this, count);
    }
    return addValue.call(this, value);
  };
}
