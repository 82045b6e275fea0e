import type { FilledStamp } from "@quorvel/annotations/model/data-records/filledStamp";
import { customStamps } from "./customStamps";
import type { DynamicStamp } from "./dynamicStamp";

export const stampStatusColours = {
  Approved: "#2f8f4e",
  Reviewed: "#0f67e0",
  Rejected: "#d03030",
  Revised: "#e0761b",
  Received: "#0f67e0",
  "For comment": "#e0761b",
} as const;

type BuiltInStampStatus = keyof typeof stampStatusColours;

export const builtInStampStatuses = Object.keys(stampStatusColours) as readonly BuiltInStampStatus[];

const defaultStampTemplate = "{status}\nBy {name}\n{datetime}";

export const builtInStamps: readonly DynamicStamp[] = builtInStampStatuses.map((status) => ({
  id: `builtin-${status.toLowerCase().replace(/ +/g, "-")}`,
  label: status,
  template: defaultStampTemplate,
  status,
  colour: stampStatusColours[status],
  frame: "double",
  builtin: true,
}));

/** Marks the place of a seal that is still to be signed. */
export const unsignedSealStamp: DynamicStamp = {
  id: "builtin-unsigned-seal",
  label: "Unsigned seal",
  template: "SEAL\n{name}\n{datetime}",
  status: "Seal",
  colour: "#0f67e0",
  frame: "double",
  builtin: true,
  seal: true,
};

/** Begins the choice of the stamp tool that names a dynamic stamp: the stamp's id follows. */
export const DYNAMIC_STAMP_PREFIX = "dynamic:";

/** The dynamic stamp that a choice of the stamp tool names; null for any other choice. */
export function stampById(choice: string, custom: readonly DynamicStamp[] = customStamps()): DynamicStamp | null {
  if (!choice.startsWith(DYNAMIC_STAMP_PREFIX)) return null;
  const id = choice.slice(DYNAMIC_STAMP_PREFIX.length);
  return [...builtInStamps, unsignedSealStamp, ...custom].find((stamp) => stamp.id === id) ?? null;
}

/**
 * The definition of a placed stamp, where it is still known: it tells how times are written. Many have the template that new
 * ones begin with, and differ in their status.
 */
export function definitionOf({ template, status }: Pick<FilledStamp, "template" | "status">): DynamicStamp | undefined {
  const alike = [...builtInStamps, unsignedSealStamp, ...customStamps()].filter((stamp) => stamp.template === template);
  return alike.find((stamp) => stamp.status === status) ?? alike[0];
}

/** Whether a choice names a dynamic stamp that was deleted, or that only somebody else has. */
export function isMissingStamp(choice: string): boolean {
  return choice.startsWith(DYNAMIC_STAMP_PREFIX) && !stampById(choice);
}
