import { isPlainObject } from "@quorvel/core/plainObject";
import { NO_STATUS, reviewStatusSet, STATUS_LIMITS } from "./statusSets";

/** One entry of a markup's status history. A type, not an interface, fits into a markup's data. */
export type StatusRecord = {
  /** The id of the status set. */
  readonly model: string;
  /** "None" clears the set. */
  readonly value: string;
  readonly author: string;
  /** ISO 8601 in UTC as it is written here; other writers' dates stay as they are. */
  readonly date: string;
};

/** The usable records of a stored list, older forms included. */
export function readStatusRecords(list: unknown, limit: number = STATUS_LIMITS.records): StatusRecord[] {
  return Array.isArray(list) ? list.slice(0, limit).flatMap((entry) => readRecord(entry) ?? []) : [];
}

function readRecord(entry: unknown): StatusRecord | null {
  if (!isPlainObject(entry)) return null;
  const model = typeof entry.model === "string" ? entry.model : reviewStatusSet.id;
  // Older versions kept the value as `status`.
  const value = typeof entry.value === "string" ? entry.value : entry.status;
  const author = typeof entry.author === "string" ? entry.author.slice(0, STATUS_LIMITS.author) : "";
  const { date } = entry;
  if (typeof value !== "string" || !value || value.length > STATUS_LIMITS.value) return null;
  if (typeof date !== "string" || Number.isNaN(Date.parse(date)) || model.length > STATUS_LIMITS.model) return null;
  return { model, value, author, date };
}

/** Among equal dates the record that was written later comes first; unreadable dates come last. */
export function newestFirst(records: readonly StatusRecord[]): StatusRecord[] {
  const timed = records.map((record) => ({ record, time: timeOf(record) }));
  return timed
    .reverse()
    .sort((a, b) => (a.time === b.time ? 0 : b.time - a.time))
    .map(({ record }) => record);
}

function timeOf({ date }: StatusRecord): number {
  const time = Date.parse(date);
  return Number.isNaN(time) ? Number.NEGATIVE_INFINITY : time;
}

/** Adds a record, unless its author already gave the set this value last and nobody changed it since. */
export function appendStatusRecord(records: readonly StatusRecord[], record: StatusRecord): readonly StatusRecord[] {
  const { model, author, value } = record;
  const ofSet = newestFirst(records).filter((other) => other.model === model);
  const own = ofSet.find((other) => other.author === author);
  const isRepeated = own?.value === value && ofSet[0].value === value;
  return isRepeated ? records : [...withRoomForOne(records), record];
}

/** Readers stop at the limit, so a full list first gives up its oldest record that a newer one of its set outdates. */
function withRoomForOne(records: readonly StatusRecord[]): readonly StatusRecord[] {
  if (records.length < STATUS_LIMITS.records) return records;
  const ordered = newestFirst(records);
  const outdated = ordered.findLast(
    (record, place) => ordered.findIndex(({ model }) => model === record.model) < place,
  );
  return records.filter((record) => record !== (outdated ?? ordered.at(-1)));
}

/** The value of each set that has one, by set id: the newest record of any author decides. */
export function currentStatusValues(records: readonly StatusRecord[]): Map<string, string> {
  const newest = new Map<string, string>();
  for (const { model, value } of newestFirst(records)) if (!newest.has(model)) newest.set(model, value);
  return new Map([...newest].filter(([, value]) => value !== NO_STATUS));
}
