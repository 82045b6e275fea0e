/** Well-known text, the nested notation in which coordinate systems are written: KEYWORD["name", 1.5, OTHER[...]]. */
export interface WktNode {
  /**
   * Upper case whatever the text uses, so lookups need one spelling.
   */
  readonly key: string;
  /**
   * Kept in written order, since wktName reads the first and wktNumber the second. Empty for a
   * keyword without brackets.
   */
  readonly args: readonly WktArgument[];
}

export type WktArgument = string | number | WktNode;

export const MAX_WKT_LENGTH = 16384;
/**
 * Bounds the recursion of the reader, and with it that of nodesBelow. The root is at depth 0, so
 * depth 16 still passes.
 */
const MAX_DEPTH = 16;
const MAX_NODES = 2048;

const CLOSING: Readonly<Record<string, string>> = { "[": "]", "(": ")" };

class WktSyntaxError extends Error {}

/**
 * Gives null for a value that is no string, is too long or is malformed; errors of another kind
 * pass through. Reading stops once the root node is complete.
 */
export function parseWkt(text: unknown): WktNode | null {
  if (typeof text !== "string" || text.length > MAX_WKT_LENGTH) return null;
  try {
    return new WktReader(text).readNode(0);
  } catch (error) {
    if (error instanceof WktSyntaxError) return null;
    throw error;
  }
}

/**
 * A recursive descent reader around one shared cursor: each read method starts at position and
 * leaves it just behind what it took. One reader serves one text, because nodes counts up over the
 * whole tree.
 */
class WktReader {
  private position = 0;
  private nodes = 0;

  constructor(private readonly text: string) {}

  readNode(depth: number): WktNode {
    this.nodes++;
    if (depth > MAX_DEPTH || this.nodes > MAX_NODES) throw new WktSyntaxError("too deep or too long");
    this.skipSpace();
    const key = this.take(/\w*/y).toUpperCase();
    if (key === "") throw new WktSyntaxError("no keyword");
    this.skipSpace();
    const closing = CLOSING[this.text[this.position]];
    // A bare keyword, such as EAST in AXIS["x", EAST], becomes a node without arguments. The end
    // of the text lands here too.
    if (closing === undefined) return { key, args: [] };
    this.position++;
    return { key, args: this.readList(closing, depth + 1) };
  }

  private readList(closing: string, depth: number): WktArgument[] {
    const items: WktArgument[] = [];
    for (;;) {
      this.skipSpace();
      if (this.text[this.position] === closing) {
        this.position++;
        return items;
      }
      // This either moves the cursor forward or throws, which is what makes the loop end.
      items.push(this.readArgument(depth));
      // The comma is optional, so a list separated by spaces reads as well.
      this.take(/[ \t\r\n]*,?/y);
    }
  }

  private readArgument(depth: number): WktArgument {
    const first = this.text[this.position];
    if (first === undefined) throw new WktSyntaxError("the list does not end");
    if (first === '"') return this.readQuoted();
    return /[-+.\d]/.test(first) ? this.readNumber() : this.readNode(depth);
  }

  private readQuoted(): string {
    const start = this.position + 1;
    const end = this.text.indexOf('"', start);
    if (end < 0) throw new WktSyntaxError("the text does not end");
    this.position = end + 1;
    return this.text.slice(start, end);
  }

  private readNumber(): number {
    const value = Number(this.take(/[-+.\deE]*/y));
    // The pattern takes loose runs of characters, so this is the real check: "1-2" gives NaN and
    // "1e999" gives Infinity, and both are refused.
    if (!Number.isFinite(value)) throw new WktSyntaxError("not a number");
    return value;
  }

  private skipSpace(): void {
    this.take(/[ \t\r\n]*/y);
  }

  /** Takes what the sticky pattern finds here; every pattern also matches nothing. */
  private take(pattern: RegExp): string {
    pattern.lastIndex = this.position;
    const found = pattern.exec(this.text)?.[0] ?? "";
    this.position += found.length;
    return found;
  }
}

export function isWktNode(argument: WktArgument | undefined): argument is WktNode {
  return typeof argument === "object";
}

/** The node's own children, each after the other, without theirs. */
export function childNodes(node: WktNode, ...keys: string[]): WktNode[] {
  return node.args.filter(isWktNode).filter((child) => keys.includes(child.key));
}

/** Every node below this one with the given keyword, parents before their children. */
export function* nodesBelow(node: WktNode, key: string): Generator<WktNode> {
  for (const child of node.args) {
    if (!isWktNode(child)) continue;
    if (child.key === key) yield child;
    yield* nodesBelow(child, key);
  }
}

/**
 * The generator is lazy, so the walk stops at the first match in text order.
 */
export function firstBelow(node: WktNode, key: string): WktNode | undefined {
  return nodesBelow(node, key).next().value ?? undefined;
}

/** The name that most nodes begin with. */
export function wktName(node: WktNode | undefined): string {
  const name = node?.args[0];
  return typeof name === "string" ? name : "";
}

/** The number that follows the name, as in UNIT["metre", 1]. */
export function wktNumber(node: WktNode | undefined): number {
  const value = node?.args[1];
  // NaN fails any range comparison, so callers can test the value without asking first whether it
  // was there.
  return typeof value === "number" ? value : Number.NaN;
}
