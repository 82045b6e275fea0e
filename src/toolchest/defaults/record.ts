import { keptSetting } from "@app/model/keptSetting";
import { isPlainObject } from "@quorvel/core/plainObject";

/** Which default tool sets a person was given, and which of them they deleted: those don't come back. */
export interface DefaultsRecord {
  /** Of the defaults; 0 before there were any. */
  readonly version: number;
  /** Ids of default sets, like `deleted`. */
  readonly seeded: readonly string[];
  readonly deleted: readonly string[];
}

const MAX_VERSION = 999_999;
const MAX_IDS = 200;
const MAX_ID = 80;

/** Cleans a record from storage or from the server. */
export function readDefaultsRecord(value: unknown): DefaultsRecord {
  const { version, seeded, deleted } = isPlainObject(value) ? value : {};
  const isVersion = typeof version === "number" && Number.isInteger(version) && version >= 0 && version <= MAX_VERSION;
  return { version: isVersion ? version : 0, seeded: readIds(seeded), deleted: readIds(deleted) };
}

function readIds(value: unknown): string[] {
  const isId = (id: unknown): id is string => typeof id === "string" && id !== "" && id.length <= MAX_ID;
  return Array.isArray(value) ? lastIds(value.filter(isId)) : [];
}

/** Each once, and not more than are kept. */
export function lastIds(ids: Iterable<string>): string[] {
  return [...new Set(ids)].slice(-MAX_IDS);
}

export const { get: storedDefaults, set: storeDefaults } = keptSetting(
  "quorvel-markup.toolsets.defaults.v1",
  readDefaultsRecord,
);
