/*
 * Keeps a list of named protections in one kept setting and gives it to components through a
 * store. Text read from storage and a policy about to be saved go through the same reader, which
 * drops or refuses what it can't read, so both obey the same limits. Saving, renaming and deleting
 * take the caller's list, build a new one and hand it to `stored`, which writes the setting and
 * then the store. A refusal is returned as a sentence and changes neither. The list passed in has
 * to be the current one, because the result replaces everything that was kept.
 */
import { keptText } from "@app/model/keptSetting";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { DEFAULT_PERMISSIONS, type FilePermissions } from "@quorvel/pdf/security/password-protection/permissions";

export interface RecipientRights {
  readonly print: boolean;
  readonly change: boolean;
  readonly copy: boolean;
  readonly fill: boolean;
  readonly pages: boolean;
}

/** A protection that the person has given a name, to use it again. */
export interface SecurityPolicy {
  readonly name: string;
  readonly method: "password" | "certificate";
  readonly restrict: boolean;
  readonly permissions: FilePermissions;
  /** Certificates in Base64. */
  readonly recipients: readonly string[];
  /** One for each recipient. */
  readonly rights?: readonly RecipientRights[];
}

export const RIGHT_LABELS: Readonly<Record<keyof RecipientRights, string>> = {
  print: "Print",
  change: "Change and comment",
  copy: "Copy",
  fill: "Fill and sign",
  pages: "Page edits",
};
/**
 * The type of `RIGHT_LABELS` demands a label for each right, so this list, which `readRights`
 * checks against, can't miss one.
 */
export const RIGHTS = Object.keys(RIGHT_LABELS) as readonly (keyof RecipientRights)[];
export const ALL_RIGHTS: RecipientRights = { print: true, change: true, copy: true, fill: true, pages: true };

const MAX_POLICIES = 50;
const MAX_RECIPIENTS = 50;
const MAX_CERTIFICATE = 16_384;
export const MAX_POLICY_NAME = 60;

/**
 * Changing brings annotating, filling and assembling with it. A recipient with only `change`
 * therefore comes back from `permissionsToRights` with `fill` and `pages` set as well, so the two
 * functions are not exact inverses.
 */
export function rightsToPermissions({ print, change, copy, fill, pages }: RecipientRights): FilePermissions {
  return {
    print: print ? "high" : "none",
    modify: change,
    annotate: change,
    fillForms: fill || change,
    copy,
    accessibility: true,
    assemble: pages || change,
  };
}

/**
 * Both "low" and "high" count as printing, so "low" turns into "high" when the result goes through
 * `rightsToPermissions`.
 */
export function permissionsToRights(permissions: FilePermissions): RecipientRights {
  const { print, modify, copy, fillForms, assemble } = permissions;
  return { print: print !== "none", change: modify, copy, fill: fillForms, pages: assemble };
}

/** Empty for what is no name. */
export function policyName(text: string): string {
  // Control characters and line separators become spaces first, so that the second step can merge
  // them with the blanks beside them.
  const spaced = text.replace(/[\p{Cc}\u2028\u2029]/gu, " ").replace(/\s+/g, " ");
  // The cut can fall just behind a word and leave a space at the end, which the second trim
  // removes.
  return spaced.trim().slice(0, MAX_POLICY_NAME).trim();
}

const isNamed = (policy: SecurityPolicy, name: string) => policy.name.toLowerCase() === name.toLowerCase();

export function readSecurityPolicies(stored: string | null): readonly SecurityPolicy[] {
  const entries = parseJson(stored);
  const policies: SecurityPolicy[] = [];
  // Anything but an array gives an empty list. The cut comes before the reading, so entries that
  // turn out unreadable count towards the limit too.
  for (const entry of Array.isArray(entries) ? entries.slice(0, MAX_POLICIES) : []) {
    const policy = readPolicy(entry);
    // Of two entries whose names differ only in case, the first one stays.
    if (policy && !policies.some((known) => isNamed(known, policy.name))) policies.push(policy);
  }
  return policies;
}

function readPolicy(entry: unknown): SecurityPolicy | null {
  if (!isPlainObject(entry)) return null;
  const name = typeof entry.name === "string" ? policyName(entry.name) : "";
  const permissions = readPermissions(entry.permissions);
  const { method } = entry;
  // A name, permissions and a known method are required. The other parts fall back instead:
  // `restrict` to false and the recipients to none.
  if (!name || !permissions || (method !== "password" && method !== "certificate")) return null;
  const policy = { name, method, restrict: entry.restrict === true, permissions } as const;
  const listed = method === "certificate" && Array.isArray(entry.recipients) ? entry.recipients : [];
  const stored: readonly unknown[] = Array.isArray(entry.rights) ? entry.rights : [];
  // Rights are looked up by the place in the stored list, before unreadable certificates drop out.
  // If the second of three is dropped, the third still gets `stored[2]`.
  const taken = listed
    .slice(0, MAX_RECIPIENTS)
    .flatMap((text: unknown, index) => (isCertificateText(text) ? [{ text, rights: readRights(stored[index]) }] : []));
  const rights = taken.flatMap((recipient) => recipient.rights ?? []);
  const recipients = taken.map(({ text }) => text);
  // Rights are kept for all recipients or for none. With two recipients and one readable entry, 1
  // is not 2 and the rights are left out, since a shorter list would no longer match the
  // recipients by place.
  const hasAll = rights.length > 0 && rights.length === taken.length;
  return { ...policy, recipients, ...(hasAll && { rights }) };
}

function isCertificateText(text: unknown): text is string {
  // This tests only the length and the alphabet, not whether a certificate can be decoded. Empty
  // text fails, as the pattern wants at least one character.
  return typeof text === "string" && text.length <= MAX_CERTIFICATE && /^[A-Za-z\d+/=]+$/.test(text);
}

function readPermissions(value: unknown): FilePermissions | null {
  if (!isPlainObject(value)) return null;
  const { print } = value;
  if (print !== "none" && print !== "low" && print !== "high") return null;
  // The keys come from the defaults but their values don't: a flag missing from storage is read as
  // false, and a stored key of another name is ignored.
  const flags = Object.keys(DEFAULT_PERMISSIONS).filter((key) => key !== "print");
  return { ...Object.fromEntries(flags.map((key) => [key, value[key] === true])), print } as FilePermissions;
}

function readRights(value: unknown): RecipientRights | null {
  if (!isPlainObject(value) || !RIGHTS.every((right) => typeof value[right] === "boolean")) return null;
  return Object.fromEntries(RIGHTS.map((right) => [right, value[right]])) as unknown as RecipientRights;
}

const kept = keptText("quorvel.securityPolicies.v1", readSecurityPolicies, JSON.stringify);
const store = new Store<{ readonly policies: readonly SecurityPolicy[] }>({ policies: kept.get() });

// Only the store is set here. The lists that go through `stored` are the ones written to the
// setting.
kept.onSetElsewhere((policies) => store.set({ policies }));

export function useSecurityPolicies(): readonly SecurityPolicy[] {
  return useStore(store, ({ policies }) => policies);
}

function stored(policies: readonly SecurityPolicy[]): readonly SecurityPolicy[] {
  kept.set(policies);
  store.set({ policies });
  return policies;
}

/** The new list, or a sentence. */
export type PolicyAnswer = readonly SecurityPolicy[] | string;

/** Takes the place of the policy of that name. */
export function saveSecurityPolicy(list: readonly SecurityPolicy[], policy: SecurityPolicy): PolicyAnswer {
  const name = policyName(policy.name);
  if (!name) return "Type a name for the policy.";
  const at = list.findIndex((known) => isNamed(known, name));
  // Replacing a policy is still possible when the list is full, because the list doesn't grow.
  if (at < 0 && list.length >= MAX_POLICIES) return `At most ${MAX_POLICIES} policies can be saved.`;
  // The trip through JSON and the reader makes the policy in the list the same as the one that a
  // later start would read.
  const [read] = readSecurityPolicies(JSON.stringify([{ ...policy, name }]));
  // Without some of its recipients it would later shut them out.
  if (!read || read.recipients.length < policy.recipients.length) return "The policy could not be saved.";
  return stored(at < 0 ? [...list, read] : list.with(at, read));
}

export function renameSecurityPolicy(list: readonly SecurityPolicy[], from: string, to: string): PolicyAnswer {
  const name = policyName(to);
  if (!name) return "Type a name for the policy.";
  // The policy being renamed is left out by its exact name, so "office" can become "Office"
  // without clashing with itself.
  if (list.some((policy) => policy.name !== from && isNamed(policy, name))) return "A policy has that name already.";
  return stored(list.map((policy) => (policy.name === from ? { ...policy, name } : policy)));
}

export function deleteSecurityPolicy(list: readonly SecurityPolicy[], name: string): readonly SecurityPolicy[] {
  return stored(list.filter((policy) => policy.name !== name));
}
