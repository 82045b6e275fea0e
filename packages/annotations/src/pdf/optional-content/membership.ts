import { OPTIONAL_CONTENT_LIMITS } from "./optionalContentLimits";

/** What decides whether an object is shown: one layer, or several that are taken together. */
export type OptionalContentMembership =
  | { readonly type: "OCG"; readonly id: string }
  | {
      readonly type: "OCMD";
      readonly ids: readonly string[];
      readonly policy: LayerPolicy;
      /** Counts instead of the policy. */
      readonly expression: VisibilityExpression | null;
    };

export interface VisibilityExpression {
  readonly op: "And" | "Or" | "Not";
  /** Layer ids and nested expressions; "Not" has one. */
  readonly args: readonly (string | VisibilityExpression)[];
}

/** The same, with other layers in the place of its own. */
export function withOtherLayers(
  membership: OptionalContentMembership,
  otherFor: (id: string) => string,
): OptionalContentMembership {
  if (membership.type === "OCG") return { ...membership, id: otherFor(membership.id) };
  const { ids, expression } = membership;
  const changed = ({ op, args }: VisibilityExpression): VisibilityExpression => {
    return { op, args: args.map((arg) => (typeof arg === "string" ? otherFor(arg) : changed(arg))) };
  };
  return { ...membership, ids: ids.map(otherFor), expression: expression && changed(expression) };
}

/** The state of a layer by its id; nothing for a layer that isn't known. */
export type LayerLookup = (id: string) => boolean | null | undefined;

/** Each policy looks for the first layer in the state `on`, and is then `visible`, otherwise the opposite. */
export const LAYER_POLICIES = {
  AllOn: { on: false, visible: false },
  AnyOn: { on: true, visible: true },
  AnyOff: { on: false, visible: true },
  AllOff: { on: true, visible: false },
} as const;

export type LayerPolicy = keyof typeof LAYER_POLICIES;

export function isMembershipVisible(membership: OptionalContentMembership, lookup: LayerLookup): boolean {
  if (membership.type === "OCG") return lookup(membership.id) ?? true;
  if (membership.expression) return holds(membership.expression, lookup, 0);
  const { on, visible } = LAYER_POLICIES[membership.policy];
  for (const id of membership.ids) {
    const state = lookup(id) ?? null;
    if (state === null) return true;
    if (state === on) return visible;
  }
  return membership.ids.length === 0 || !visible;
}

function holds({ op, args }: VisibilityExpression, lookup: LayerLookup, depth: number): boolean {
  if (args.length === 0 || depth > OPTIONAL_CONTENT_LIMITS.depth) return true;
  for (const arg of args) {
    const state = typeof arg === "string" ? (lookup(arg) ?? null) : holds(arg, lookup, depth + 1);
    if (state === null) return true;
    if (op === "Not") return !state;
    if (state === (op === "Or")) return state;
  }
  return op === "And";
}

/** The keys whose membership isn't visible. */
export function hiddenByLayers<Key>(
  memberships: ReadonlyMap<Key, OptionalContentMembership>,
  lookup: LayerLookup,
): Set<Key> {
  const hidden = new Set<Key>();
  for (const [key, membership] of memberships) if (!isMembershipVisible(membership, lookup)) hidden.add(key);
  return hidden;
}
