/** Files for keeping, without attachments ("2b") or with them ("3b"). */
export type PdfAPart = "2b" | "3b";

/** One line of a report on a file. */
export interface CheckRule {
  readonly id: string;
  /** For people. */
  readonly label: string;
  readonly pass: boolean;
  /** What breaks the rule, or could not be read. */
  readonly objects: readonly string[];
  /** Whether the conversion can mend it. */
  readonly fixable: boolean;
}

/** How many objects a line names. */
const MAX_NAMED = 10;

/** Gathers what breaks the rules, each thing once. */
export class Findings {
  readonly #objects = new Map<string, Set<string>>();

  add(rule: string, object: string): void {
    const objects = this.#objects.get(rule) ?? new Set();
    if (objects.size < MAX_NAMED) this.#objects.set(rule, objects.add(object));
  }

  of(rule: string): string[] {
    return [...(this.#objects.get(rule) ?? [])];
  }
}

/** One text for each rule that is broken, as the conversions give their reasons. */
export function brokenRules(rules: readonly CheckRule[]): string[] {
  return rules.filter(({ pass }) => !pass).map(({ label, objects }) => `${label}: ${objects.join(", ")}`);
}
