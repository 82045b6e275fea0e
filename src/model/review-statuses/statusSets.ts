import { type Refusal, refuse } from "../refusal";

/** A list of statuses that markups can have beside others; "None" is part of every set and never among its values. */
export interface StatusSet {
  readonly id: string;
  readonly name: string;
  readonly values: readonly string[];
  /** Takes no part in what people see. */
  readonly hidden?: boolean;
}

/** The set whose value is the markup's own review status. */
export const reviewStatusSet: StatusSet = {
  id: "Review",
  name: "Review",
  values: ["Accepted", "Rejected", "Cancelled", "Completed"],
};

/** Its id is the state model that reactions use. */
const checkmarkSet: StatusSet = { id: "Marked", name: "Checkmark", values: ["Marked"], hidden: true };

export const builtInStatusSets: readonly StatusSet[] = [reviewStatusSet, checkmarkSet];

export const NO_STATUS = "None";

const MAX_VALUES = 30;

/** Of the records that markups keep: readers drop what is longer. `model` is the id of a set. */
export const STATUS_LIMITS = { records: 500, model: 60, value: 60, author: 120 } as const;
/** Of a new id, with room for the number that sets it apart. */
const MAX_ID_STEM = STATUS_LIMITS.model - 4;

/** The first rule that a set breaks beside the others; null for a sound one. */
export function validateStatusSet(set: StatusSet, sets: readonly StatusSet[]): Refusal | null {
  const name = sameText(set.name);
  const values = set.values.map(sameText);
  if (!name) return refuse("Give the status set a name.");
  if (sets.some((other) => other.id !== set.id && sameText(other.name) === name)) {
    return refuse("Another status set already has that name.");
  }
  if (values.length === 0 || values.includes("")) return refuse("Every status needs a name.");
  if (values.includes(sameText(NO_STATUS))) return refuse('"None" is built in; leave it out.');
  if (new Set(values).size < values.length) return refuse("Two statuses have the same name.");
  if (values.length > MAX_VALUES) return refuse(`Use ${MAX_VALUES} statuses or fewer.`);
  const isTooLong = values.some((value) => value.length > STATUS_LIMITS.value);
  return isTooLong ? refuse(`Use ${STATUS_LIMITS.value} characters or fewer for a status.`) : null;
}

function sameText(text: string): string {
  return text.trim().toLowerCase();
}

/** The id of a new set, made from its name. */
export function statusSetId(name: string, sets: readonly StatusSet[]): string {
  const id = name.replace(/[^a-z0-9]/gi, "").slice(0, MAX_ID_STEM) || "Status";
  const isTaken = (candidate: string) => sets.some((set) => set.id === candidate);
  if (!isTaken(id)) return id;
  let number = 2;
  while (isTaken(`${id}${number}`)) number++;
  return `${id}${number}`;
}

/** Replaces the set of the same id, or adds it; of the Review set only the name can change. */
export function saveStatusSet(sets: readonly StatusSet[], set: StatusSet): StatusSet[] {
  const saved = set.id === reviewStatusSet.id ? { ...reviewStatusSet, name: set.name } : set;
  const place = sets.findIndex(({ id }) => id === set.id);
  return place < 0 ? [...sets, saved] : sets.with(place, saved);
}

export function removeStatusSet(sets: readonly StatusSet[], id: string): StatusSet[] {
  const isBuiltIn = builtInStatusSets.some((set) => set.id === id);
  return sets.filter((set) => isBuiltIn || set.id !== id);
}

/** The sets that a menu offers, Review first, each with "None" as its last value. */
export function menuStatusSets(sets: readonly StatusSet[]): StatusSet[] {
  const others = sets.filter(({ id, hidden }) => id !== reviewStatusSet.id && !hidden);
  return [storedReviewSet(sets), ...others].map(({ id, name, values }) => {
    return { id, name, values: [...values.filter((value) => value !== NO_STATUS), NO_STATUS] };
  });
}

export function storedReviewSet(sets: readonly StatusSet[]): StatusSet {
  return sets.find(({ id }) => id === reviewStatusSet.id) ?? reviewStatusSet;
}
