import type { BidiClass } from "./bidiClass";

/** The deepest level that formatting characters can open. */
const MAX_DEPTH = 125;

/** What the explicit formatting characters of a text say (rules X1 to X8). */
export interface Embedding {
  readonly levels: Uint8Array;
  /** The classes after overrides. */
  readonly types: BidiClass[];
  /** For each isolate initiator the place of its PDI and the other way round, -1 where there is none. */
  readonly matches: Int32Array;
}

interface Entry {
  readonly level: number;
  readonly override: "L" | "R" | null;
  readonly isolate: boolean;
}

export function isIsolateInitiator(name: BidiClass): boolean {
  return name === "LRI" || name === "RLI" || name === "FSI";
}

/** Whether the algorithm takes no notice of the character once levels are set (rule X9). */
export function isRemoved(name: BidiClass): boolean {
  return name === "BN" || name === "PDF" || name === "LRE" || name === "RLE" || name === "LRO" || name === "RLO";
}

export function embed(classes: readonly BidiClass[], paragraphLevel: number): Embedding {
  const matches = matchIsolates(classes);
  const levels = new Uint8Array(classes.length);
  const types = [...classes];
  let stack: Entry[] = [];
  let overflowIsolates = 0;
  let overflowEmbeddings = 0;
  let validIsolates = 0;

  const restart = () => {
    stack = [{ level: paragraphLevel, override: null, isolate: false }];
    overflowIsolates = overflowEmbeddings = validIsolates = 0;
  };

  const place = (index: number) => {
    const { level, override } = stack.at(-1)!;
    levels[index] = level;
    if (override) types[index] = override;
  };

  /** Opens the next level of that direction, unless that is too deep or an overflow is open already. */
  const push = (rightToLeft: boolean, override: Entry["override"], isolate: boolean): boolean => {
    const { level } = stack.at(-1)!;
    const next = rightToLeft ? (level + 1) | 1 : (level + 2) & ~1;
    if (next > MAX_DEPTH || overflowIsolates > 0 || overflowEmbeddings > 0) return false;
    stack.push({ level: next, override, isolate });
    return true;
  };

  const openEmbedding = (rightToLeft: boolean, override: Entry["override"]) => {
    if (!push(rightToLeft, override, false) && overflowIsolates === 0) overflowEmbeddings++;
  };

  const openIsolate = (rightToLeft: boolean) => {
    if (push(rightToLeft, null, true)) validIsolates++;
    else overflowIsolates++;
  };

  const closeIsolate = () => {
    if (overflowIsolates > 0) {
      overflowIsolates--;
    } else if (validIsolates > 0) {
      overflowEmbeddings = 0;
      while (!stack.pop()!.isolate);
      validIsolates--;
    }
  };

  const closeEmbedding = () => {
    if (overflowIsolates > 0) return;
    if (overflowEmbeddings > 0) overflowEmbeddings--;
    else if (stack.length > 1 && !stack.at(-1)!.isolate) stack.pop();
  };

  restart();
  for (const [index, name] of classes.entries()) {
    if (name === "B") restart();
    if (name === "PDI") closeIsolate();
    if (!isRemoved(name)) place(index);

    if (name === "LRE") openEmbedding(false, null);
    else if (name === "RLE") openEmbedding(true, null);
    else if (name === "LRO") openEmbedding(false, "L");
    else if (name === "RLO") openEmbedding(true, "R");
    else if (name === "PDF") closeEmbedding();
    else if (name === "FSI") openIsolate(opensRightToLeft(classes, matches, index));
    else if (isIsolateInitiator(name)) openIsolate(name === "RLI");
  }
  return { levels, types, matches };
}

/** Pairs isolate initiators with their PDIs (definition BD9). */
function matchIsolates(classes: readonly BidiClass[]): Int32Array {
  const matches = new Int32Array(classes.length).fill(-1);
  let open: number[] = [];
  classes.forEach((name, index) => {
    if (isIsolateInitiator(name)) open.push(index);
    if (name === "B") open = [];
    const initiator = name === "PDI" ? open.pop() : undefined;
    if (initiator === undefined) return;
    matches[initiator] = index;
    matches[index] = initiator;
  });
  return matches;
}

/** Whether the first strong character of an FSI's text, its inner isolates skipped, runs right to left. */
function opensRightToLeft(classes: readonly BidiClass[], matches: Int32Array, initiator: number): boolean {
  const end = matches[initiator] < 0 ? classes.length : matches[initiator];
  for (let index = initiator + 1; index < end; index++) {
    const name = classes[index];
    if (name === "R" || name === "AL") return true;
    if (name === "L" || name === "B") return false;
    if (!isIsolateInitiator(name)) continue;
    if (matches[index] < 0) return false;
    index = matches[index];
  }
  return false;
}
