import type { RedactionLeftover } from "@app/state/engine-access/hooks/commandHooks";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { RedactionArea } from "@quorvel/editing/content/redaction/page-redaction/redactionRecords";

/** What bounds the check. Whatever cuts it short is told with its result. */
export const CHECK_LIMITS = {
  pages: 60,
  objects: 30_000,
  decodedBytes: 64 * 1024 * 1024,
  findings: 200,
  /** For the whole check. */
  ms: 20_000,
  /** What may be read of a big file for the words on its other pages, and which share of it at most. */
  vocabBytes: 16 * 1024 * 1024,
  vocabShare: 0.03,
  /** Of a picture under one area. */
  pixels: 4_000_000,
  /** As `pixels`, of one that stands upright: there it is plain which pixels lie under the area. */
  uprightPixels: 64_000_000,
  /** Characters of one search term. */
  term: 200,
  terms: 200,
  /** Characters that are read under one area. */
  areaText: 4000,
  /** How deep strings may lie in an object. */
  depth: 6,
  /** Pages whose words are read, besides the redacted ones. */
  vocabPages: 400,
} as const;

/** A rectangle that was redacted, and the text that was written over it. */
export interface CheckArea extends Rect {
  readonly page: PageIndex;
  readonly overlay?: string;
  /** How the place was painted, for redacting it again. */
  readonly look?: Omit<RedactionArea, "rects">;
}

/** What a redaction takes away, as it could be read before. */
export interface RedactedTexts {
  /** Those of the pages and of the markups under the areas. Null when they can't be read. */
  readonly areaTexts: readonly string[] | null;
  /** The values of the form fields that go with them. */
  readonly filledIn: readonly string[];
}

export type FindingKind =
  | "text"
  | "image"
  | "vector"
  | "content"
  | "info"
  | "annotation"
  | "object"
  | "xmp"
  | "javascript"
  | "attachment"
  | "form value"
  | "bookmark";

export type FixCategory =
  "metadata" | "scripts" | "attachments" | "forms" | "bookmarks" | "hiddenText" | "overlapping" | "outsidePage";

/** What takes a finding away. */
export type FindingFix =
  | { readonly kind: "reapply"; readonly areas: readonly CheckArea[] }
  | { readonly kind: "sanitise"; readonly cats: readonly FixCategory[] }
  /** `id` is that of the markup. */
  | { readonly kind: "markup"; readonly id: string; readonly terms: readonly string[] }
  /** `obj` is the number of an object of the file. `removes` tells what can't lose the words alone, and goes as a whole. */
  | { readonly kind: "scrub"; readonly obj: string; readonly terms: readonly string[]; readonly removes?: string };

export interface RedactionFinding {
  readonly kind: FindingKind;
  /** 0 for the file as a whole. */
  readonly page: PageNumber;
  /** Short and exact; `say` is for people. */
  readonly detail: string;
  readonly say?: string;
  readonly fix: FindingFix | null;
}

export interface RedactionCheckResult {
  /** There is no finding, and nothing cut the check short. */
  readonly passed: boolean;
  readonly findings: readonly RedactionFinding[];
  readonly limited: string | null;
  /** What the check leaves out of big drawings. */
  readonly notSearched: string | null;
  readonly pagesChecked: number;
  /** How many words were looked for. */
  readonly terms: number;
}

export function findingSentence({ say, page, kind, detail }: RedactionFinding): string {
  return say ?? `${page === 0 ? "File" : `Page ${page}`}, ${kind}: ${detail}`;
}

/** Tells a finding from all others: several objects and markups can hold the same words. */
export function findingKey({ kind, page, detail, fix }: RedactionFinding): string {
  const holder = fix?.kind === "scrub" ? fix.obj : fix?.kind === "markup" ? fix.id : "";
  return [kind, page, detail, holder].join(" ");
}

/** Collects findings, each once, and what cut the check short. */
export class CheckNotes {
  readonly findings: RedactionFinding[] = [];
  readonly #limits = new Set<string>();

  add(finding: RedactionFinding): void {
    const key = findingKey(finding);
    if (this.findings.some((known) => findingKey(known) === key)) return;
    if (this.findings.length < CHECK_LIMITS.findings) this.findings.push(finding);
    else this.limit(`only the first ${CHECK_LIMITS.findings} findings are listed`);
  }

  limit(note: string | null): void {
    if (note) this.#limits.add(note);
  }

  get limited(): string | null {
    return this.#limits.size > 0 ? [...this.#limits].join("; ") : null;
  }
}

const LEFT_IN: Readonly<Record<FindingKind, string>> = {
  text: "the text inside a redaction area",
  image: "a picture inside a redaction area",
  vector: "the drawing inside a redaction area",
  content: "hidden text",
  info: "the document's properties",
  annotation: "a markup",
  object: "an object of the file",
  xmp: "the document's XMP metadata",
  javascript: "a script",
  attachment: "an attached file",
  "form value": "a form field",
  bookmark: "a bookmark",
};

/**
 * What a check had found before the application ended. The redacted words are known no longer, so only what goes as a whole
 * can be taken away, and nothing can be looked for again.
 */
export function resultOfFormerCheck(left: readonly RedactionLeftover[]): RedactionCheckResult {
  const notes = new CheckNotes();
  for (const { kind, page } of left) {
    if (!isFindingKind(kind)) continue; // of another version of the application
    const detail = `redacted content was left in ${LEFT_IN[kind]}`;
    const say = `Redacted content was left in ${LEFT_IN[kind]}${page ? ` on page ${page}` : ""}`;
    const isMetadata = kind === "info" || kind === "xmp";
    notes.add({ kind, page, detail, say, fix: isMetadata ? { kind: "sanitise", cats: ["metadata"] } : null });
  }
  const limited =
    "the application ended before this drawing was saved. The redacted words were not kept, so the file can't be searched for them again";
  return { passed: false, findings: notes.findings, limited, notSearched: null, pagesChecked: 0, terms: 0 };
}

function isFindingKind(kind: string): kind is FindingKind {
  return Object.hasOwn(LEFT_IN, kind);
}

export function checkSummary({ passed, findings }: RedactionCheckResult): string {
  if (passed) return "Passed: nothing of the redacted content is left in the file.";
  if (findings.length === 0) return "The check could not finish";
  return `${findings.length} ${findings.length === 1 ? "thing" : "things"} left in the file`;
}
