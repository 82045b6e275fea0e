/*
 * Turns the OC entry of a PDF dictionary into a plain membership with layer ids. Reading is
 * bounded twice: by nodes for one membership and by a budget that the caller can share over many
 * reads of a file. Whatever is malformed, circular or beyond the bounds is left out instead of
 * throwing, so the result may hold less than the file says.
 */
import {
  PDFArray,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { nameEntry } from "../page-measures/readEntries";
import {
  LAYER_POLICIES,
  type LayerPolicy,
  type OptionalContentMembership,
  type VisibilityExpression,
} from "./membership";
import { OPTIONAL_CONTENT_LIMITS } from "./optionalContentLimits";

/** "12R", or "12R3" for another generation than 0. */
export function layerIdOf({ objectNumber, generationNumber }: PDFRef): string {
  return `${objectNumber}R${generationNumber || ""}`;
}

/** What may still be read of one file, shared by all reads of it. */
export interface LayerReadBudget {
  left: number;
}

export function layerReadBudget(): LayerReadBudget {
  return { left: OPTIONAL_CONTENT_LIMITS.perFile };
}

/** The membership that an annotation or a content dictionary names in its OC entry; null when it has none. */
export function readOptionalContent(
  { context }: PDFDocument,
  dict: PDFDict,
  budget: LayerReadBudget = layerReadBudget(),
): OptionalContentMembership | null {
  // The entry is kept unresolved beside its content, because a layer's id comes from the
  // reference.
  const entry = dict.get(PDFName.of("OC"));
  const content = context.lookup(entry);
  if (budget.left <= 0 || !(content instanceof PDFDict)) return null;
  switch (nameEntry(content, "Type")) {
    case "OCG":
      budget.left--;
      // A layer written directly into the entry has no reference, so no id by which its state
      // could be found.
      return entry instanceof PDFRef ? { type: "OCG", id: layerIdOf(entry) } : null;
    case "OCMD":
      return new MembershipReader(context, budget).read(content);
    default:
      return null;
  }
}

class MembershipReader {
  #nodesLeft: number = OPTIONAL_CONTENT_LIMITS.nodes;

  constructor(
    private readonly context: PDFContext,
    private readonly budget: LayerReadBudget,
  ) {}

  read(dict: PDFDict): OptionalContentMembership {
    const policy = nameEntry(dict, "P");
    // Read before the layer ids, and both draw on the same 1000 nodes: an expression that takes
    // 400 leaves at most 600 for the ids.
    const expression = this.#node(dict.get(PDFName.of("VE")), 0, []);
    return {
      type: "OCMD",
      ids: this.#layerIds(dict.get(PDFName.of("OCGs"))),
      policy: isPolicy(policy) ? policy : "AnyOn",
      expression: typeof expression === "string" ? { op: "And", args: [expression] } : expression,
    };
  }

  #layerIds(entry: PDFObject | undefined): string[] {
    const list = this.context.lookup(entry);
    // A single layer may stand here without an array. A missing entry becomes a list of undefined,
    // which the filter for references empties.
    const groups = list instanceof PDFArray ? list.asArray() : [entry];
    return groups
      .slice(0, OPTIONAL_CONTENT_LIMITS.idsPerOcmd)
      .filter((group) => group instanceof PDFRef)
      .filter(() => this.#take())
      .map(layerIdOf);
  }

  /** `path` holds the references that lead here, so that a circle ends. */
  #node(value: PDFObject | undefined, depth: number, path: readonly PDFRef[]): string | VisibilityExpression | null {
    // The outermost value has depth 0. Operands that are refused still cost a node if they got as
    // far as `#take`; operators cost none.
    if (!value || depth > OPTIONAL_CONTENT_LIMITS.depth || !this.#take()) return null;
    const ref = value instanceof PDFRef ? value : null;
    // Only the references on the way down count, so the same layer or array may stand in several
    // branches.
    if (ref && path.includes(ref)) return null;
    const node = this.context.lookup(value);
    // A dictionary reached by reference is taken for a layer without a look at its type; a direct
    // one has no id and is dropped below.
    if (ref && node instanceof PDFDict) return layerIdOf(ref);
    if (!(node instanceof PDFArray) || node.size() === 0) return null;
    const [operator, ...operands] = node.asArray().slice(0, OPTIONAL_CONTENT_LIMITS.idsPerOcmd + 1);
    const op = (["And", "Or", "Not"] as const).find((name) => operator === PDFName.of(name));
    if (!op) return null;
    const args = operands
      .map((operand) => this.#node(operand, depth + 1, ref ? [...path, ref] : path))
      .filter((operand) => operand !== null);
    // Unreadable operands are already gone, so Not keeps the first readable one. If none is left,
    // the expression stays with empty `args`, which `isMembershipVisible` answers with true.
    return { op, args: op === "Not" ? args.slice(0, 1) : args };
  }

  #take(): boolean {
    // Both counts are checked before either is lowered, so a refusal costs nothing.
    if (this.#nodesLeft <= 0 || this.budget.left <= 0) return false;
    this.#nodesLeft--;
    this.budget.left--;
    return true;
  }
}

function isPolicy(name: string | null): name is LayerPolicy {
  return name !== null && Object.hasOwn(LAYER_POLICIES, name);
}
