/** The rules for what people type in the hub: names of files and folders, join codes and e-mail addresses. */

export type NameProblem = "empty" | "too-long" | "forbidden-character" | "reserved" | "dot-end";

export interface CheckedName {
  readonly ok: boolean;
  /** Without white space at its ends. */
  readonly name: string;
  readonly problem: NameProblem | null;
  /** Empty for a good name. */
  readonly message: string;
}

const FORBIDDEN = ["\\", "/", ":", "*", "?", '"', "<", ">", "|"] as const;
const RESERVED = /^(con|prn|aux|nul|com[1-4]|lpt[1-3])$/;
const MAX_NAME = 255;

const isForbidden = (character: string) => character < " " || FORBIDDEN.some((one) => one === character);

export function checkItemName(text: string, max = MAX_NAME): CheckedName {
  const name = text.trim();
  const [problem, message] = problemOf(name, max) ?? [null, ""];
  return { ok: problem === null, name, problem, message };
}

function problemOf(name: string, max: number): readonly [NameProblem, string] | null {
  if (name === "") return ["empty", "Enter a name."];
  if ([...name].length > max) return ["too-long", `Use ${max} characters or fewer.`];
  if ([...name].some(isForbidden)) return ["forbidden-character", `Names cannot contain ${FORBIDDEN.join(" ")}`];
  if (RESERVED.test(name.toLowerCase().replace(/\.[^.]*$/, ""))) {
    return ["reserved", "That name is reserved by the file system."];
  }
  return name.endsWith(".") ? ["dot-end", "Names cannot end with a full stop."] : null;
}

/** The sentence for a name that is no good. */
export function itemNameProblem(text: string, max?: number): string | null {
  return checkItemName(text, max).message || null;
}

/** The closest good name for a file that somebody named elsewhere: not every system refuses what `checkItemName` does. */
export function fittingFileName(text: string, max = MAX_NAME): string {
  const name = Array.from(text, (character) => (isForbidden(character) ? "-" : character)).join("");
  const fitting = name.replace(/[\s.]+$/, "").trim();
  const [, stem = "", ending = ""] = /^(.*?)(\.[^.]{1,7})?$/s.exec(fitting) ?? [];
  switch (checkItemName(fitting, max).problem) {
    case "empty":
      return "drawing.pdf";
    case "too-long":
      return `${[...stem].slice(0, max - ending.length).join("")}${ending}`;
    case "reserved":
      return `${stem}-${ending}`;
    default:
      return fitting;
  }
}

const comparable = (name: string) => name.trim().toLocaleLowerCase();

export function sameName(a: string, b: string): boolean {
  return comparable(a) === comparable(b);
}

/** A dot further from the end than this begins no extension. */
const LONGEST_EXTENSION = 8;

/** The name itself when it is free, else with the next free number: "plan (2).pdf". */
export function uniqueItemName(name: string, existing: readonly string[]): string {
  const taken = new Set(existing.map(comparable));
  if (!taken.has(comparable(name))) return name;
  const dot = name.lastIndexOf(".");
  const end = dot > 0 && dot >= name.length - LONGEST_EXTENSION ? dot : name.length;
  const [, stem = "", number] = /^(.*?)(?: \((\d{1,9})\))?$/s.exec(name.slice(0, end)) ?? [];
  for (let next = number ? Number(number) + 1 : 2; ; next++) {
    const candidate = `${stem} (${next})${name.slice(end)}`;
    if (!taken.has(comparable(candidate))) return candidate;
  }
}

const RANDOM_VALUES = 2 ** 32;

/** A whole number from 0 to `count` - 1, each as likely as the others, that nobody can foresee. */
export function randomBelow(count: number): number {
  if (!globalThis.crypto?.getRandomValues) throw new Error("No secure random source available.");
  const usable = Math.floor(RANDOM_VALUES / count) * count;
  for (;;) {
    const [value] = crypto.getRandomValues(new Uint32Array(1));
    if (value! < usable) return value! % count;
  }
}

const CODE_TRIES = 1000;

/** Nine digits, of which the first is no 0. */
export function newJoinCode(used: ReadonlySet<string> = new Set(), random = randomBelow): string {
  for (let tries = 0; tries < CODE_TRIES; tries++) {
    const code = `${1 + random(9)}${Array.from({ length: 8 }, () => random(10)).join("")}`;
    if (!used.has(code)) return code;
  }
  throw new Error("Could not find a free join code.");
}

/** "123-456-789"; a text without nine digits stays as it is. */
export function formatJoinCode(text: string): string {
  const digits = text.replace(/\D/g, "");
  return digits.length === 9 ? digits.replace(/(...)(...)(...)/, "$1-$2-$3") : text;
}

/** The nine digits of a code as people type it, or of a link that ends with one; null for anything else. */
export function parseJoinCode(text: string): string | null {
  const [, code = ""] = /(?:join[/=])?(\d[\d\s.-]{8,14})$/i.exec(text.trim()) ?? [];
  const digits = code.replace(/\D/g, "");
  return digits.length === 9 ? digits : null;
}

/** As `parseJoinCode`, for those who can't go on without one: fails with a sentence. */
export function neededJoinCode(text: string): string {
  const code = parseJoinCode(text);
  if (!code) throw new Error("Enter the nine-digit code, for example 123-456-789.");
  return code;
}

const MAX_ADDRESS = 254;
const LOCAL_RUN = "[a-z0-9!#$%&'*+/=?^_`{|}~-]+";
const LABEL = "[a-z0-9](?:[a-z0-9-]*[a-z0-9])?";
const ADDRESS = new RegExp(`^${LOCAL_RUN}(?:\\.${LOCAL_RUN})*@(?:${LABEL}\\.)+${LABEL}$`, "i");

export function isEmailAddress(text: string): boolean {
  const address = text.trim();
  return address.length <= MAX_ADDRESS && ADDRESS.test(address);
}

export function normaliseEmail(text: string): string {
  return text.trim().toLowerCase();
}

/** Reads a list of addresses, parted by white space, commas or semicolons. What is none stays as it was typed. */
export function splitEmailList(text: string): {
  readonly valid: readonly string[];
  readonly invalid: readonly string[];
} {
  const pieces = text.split(/[\s,;]+/).filter(Boolean);
  const valid = new Set(pieces.filter(isEmailAddress).map(normaliseEmail));
  return { valid: [...valid], invalid: pieces.filter((piece) => !isEmailAddress(piece)) };
}
