/*
 * Judges whether content marked with an optional content value is shown, for any source of values
 * that a model can read. Each call makes its own judge, which tries the membership's expression
 * first; the groups and the policy decide only when there is no expression or it yields null. The
 * limits are kept by throwing from deep inside, and the exported function turns that into a
 * visible, truncated answer.
 */
import { LAYER_POLICIES } from "./membership";
import { OPTIONAL_CONTENT_LIMITS } from "./optionalContentLimits";

/** An optional content value as its reader sees it. */
export type ContentNode<Value, Id> =
  | { readonly kind: "group"; readonly id: Id }
  | {
      readonly kind: "membership";
      readonly groups: readonly Value[] | null | undefined;
      readonly policy: string | null | undefined;
      readonly expression: Value | null | undefined;
    }
  | { readonly kind: "name"; readonly name: string }
  | { readonly kind: "array"; readonly items: readonly Value[] }
  | { readonly kind: "other" };

/** Reads the values of whatever holds the file, and knows the states of its layers. */
export interface ContentLayerModel<Value, Id> {
  read(value: Value): ContentNode<Value, Id>;
  /** Nothing for a layer that isn't known. */
  groupVisible(id: Id): boolean | null | undefined;
}

export interface ContentVisibility {
  readonly visible: boolean;
  /** The value couldn't be judged within the limits. */
  readonly truncated: boolean;
}

/** Whether content marked with an optional content value is shown. Never fails. */
export function optionalContentVisible<Value, Id>(
  model: ContentLayerModel<Value, Id>,
  value: Value,
): ContentVisibility {
  // Errors that the model throws end here too, so `truncated` can be true for a value within the
  // limits.
  try {
    return { visible: new ContentJudge(model).isVisible(value), truncated: false };
  } catch {
    return { visible: true, truncated: true };
  }
}

class ContentJudge<Value, Id> {
  /**
   * Items of all arrays opened so far, operators included. Branches share this one count, so a
   * wide expression meets the limit as a deep one does.
   */
  #nodes = 0;

  constructor(private readonly model: ContentLayerModel<Value, Id>) {}

  isVisible(value: Value): boolean {
    const node = this.model.read(value);
    if (node.kind === "group") return this.model.groupVisible(node.id) ?? true;
    if (node.kind !== "membership") return true;
    const { expression, groups, policy } = node;
    // The outermost expression has depth 1, so 16 levels pass and the 17th throws. Null, as for an
    // operator "Maybe", leaves the decision to the groups.
    const decided = expression === null || expression === undefined ? null : this.#holds(expression, 1);
    return decided ?? this.#groupsAllow(groups ?? [], policy);
  }

  #groupsAllow(groups: readonly Value[], policy: string | null | undefined): boolean {
    if (groups.length > OPTIONAL_CONTENT_LIMITS.idsPerOcmd) throw new RangeError("too many layers");
    const states = groups.map((group) => {
      const node = this.model.read(group);
      return node.kind === "group" ? (this.model.groupVisible(node.id) ?? null) : null;
    });
    // One unknown state shows the content whatever the policy: off beside unknown is visible,
    // though AnyOn finds no layer that is on.
    if (states.length === 0 || states.includes(null)) return true;
    const { on, visible } = isPolicyName(policy) ? LAYER_POLICIES[policy] : LAYER_POLICIES.AnyOn;
    // AnyOn over [false, false] finds no true and gives the opposite of `visible`, false. AllOn
    // over [true, false] finds a false and gives false.
    return states.includes(on) ? visible : !visible;
  }

  /** Null for a value that is no expression. */
  #holds(expression: Value, depth: number): boolean | null {
    const node = this.model.read(expression);
    const items = node.kind === "array" ? node.items : [];
    this.#nodes += items.length;
    if (depth > OPTIONAL_CONTENT_LIMITS.depth || this.#nodes > OPTIONAL_CONTENT_LIMITS.nodes) {
      throw new RangeError("the visibility expression is too large");
    }
    if (items.length < 2) return null;
    const [operator, ...operands] = items;
    const name = this.model.read(operator);
    const op = name.kind === "name" ? name.name : null;
    if (op !== "And" && op !== "Or" && op !== "Not") return null;
    for (const operand of operands) {
      const state = this.#operandState(operand, depth);
      // Order matters: And over off, unknown ends with false at the first operand, but over
      // unknown, off it ends here with true.
      if (state === null) return true;
      if (op === "Not") return !state;
      if (state === (op === "Or")) return state;
    }
    return op === "And";
  }

  #operandState(operand: Value, depth: number): boolean | null {
    const node = this.model.read(operand);
    // A nested array that is no expression counts as true, not as unknown, so a Not around it
    // gives false.
    if (node.kind === "array") return this.#holds(operand, depth + 1) ?? true;
    return node.kind === "group" ? (this.model.groupVisible(node.id) ?? null) : null;
  }
}

function isPolicyName(policy: string | null | undefined): policy is keyof typeof LAYER_POLICIES {
  return typeof policy === "string" && Object.hasOwn(LAYER_POLICIES, policy);
}
