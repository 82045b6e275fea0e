/*
 * Checks how security policies are read, saved, renamed and deleted, along with the password
 * grades and the export file names. The policy functions are given their list as an argument, so
 * each case starts from its own data.
 */
import { DEFAULT_PERMISSIONS } from "@quorvel/pdf/security/password-protection/permissions";
import { expect, test } from "vitest";
import { idFileName } from "./DigitalIdsDialog";
import { passwordStrength } from "./PasswordField";
import {
  ALL_RIGHTS,
  deleteSecurityPolicy,
  policyName,
  readSecurityPolicies,
  renameSecurityPolicy,
  type SecurityPolicy,
  saveSecurityPolicy,
} from "./securityPolicies";

/**
 * The two recipients have different rights, so a test can tell whether rights stay with their
 * certificate.
 */
const policy: SecurityPolicy = {
  name: "Tender",
  method: "certificate",
  restrict: true,
  permissions: DEFAULT_PERMISSIONS,
  recipients: ["QUJD", "REVG"],
  rights: [ALL_RIGHTS, { ...ALL_RIGHTS, copy: false }],
};
/**
 * Goes through JSON text, as readSecurityPolicies takes a string and not objects.
 */
const read = (...entries: unknown[]) => readSecurityPolicies(JSON.stringify(entries));

test("stored policies are read with care", () => {
  expect(read(policy)).toEqual([policy]);
  // Broken JSON gives an empty list and does not throw.
  expect(readSecurityPolicies("{")).toEqual([]);
  const wrong = [
    null,
    { ...policy, method: "magic" },
    { ...policy, permissions: { print: "yes" } },
    { ...policy, name: " " },
  ];
  expect(read(...wrong)).toEqual([]);
  // Names are compared without regard to case or outer blanks, so these two count as one policy.
  expect(read(policy, { ...policy, name: " TENDER\n" })).toHaveLength(1);
  expect(read(...Array.from({ length: 60 }, (_, index) => ({ ...policy, name: `${index}` })))).toHaveLength(50);
  // A certificate that is none takes its rights along; without all rights nobody can tell whose they are.
  expect(read({ ...policy, recipients: ["?", "REVG"] })[0]).toMatchObject({
    recipients: ["REVG"],
    rights: [{ copy: false }],
  });
  // One incomplete entry drops the whole rights list, while the policy itself is kept.
  expect(read({ ...policy, rights: [ALL_RIGHTS, { print: true }] })[0].rights).toBeUndefined();
});

test("policies are saved, renamed and deleted by name", () => {
  const [saved] = saveSecurityPolicy([], { ...policy, name: "x".repeat(80) });
  expect(saved).toHaveProperty("name", "x".repeat(60));
  expect(saveSecurityPolicy([policy], { ...policy, name: "tender", restrict: false })).toMatchObject([
    { restrict: false },
  ]);
  expect(saveSecurityPolicy([policy], { ...policy, name: " " })).toBe("Type a name for the policy.");
  // One recipient over 50 makes the policy refused as a whole; the list is not shortened.
  const crowd = { ...policy, recipients: Array(51).fill("QUJD"), rights: Array(51).fill(ALL_RIGHTS) };
  expect(saveSecurityPolicy([], crowd)).toBe("The policy could not be saved.");
  const many = Array.from({ length: 50 }, (_, index) => ({ ...policy, name: `${index}` }));
  expect(saveSecurityPolicy(many, policy)).toBe("At most 50 policies can be saved.");
  // A full list still accepts a policy whose name it has, since that replaces an entry and the
  // count stays at 50.
  expect(saveSecurityPolicy(many, { ...policy, name: "7" })).toHaveLength(50);
  expect(renameSecurityPolicy(many, "7", "8")).toBe("A policy has that name already.");
  // A policy does not clash with itself, so its name can change in case alone.
  expect(renameSecurityPolicy([policy], "Tender", "TENDER")).toMatchObject([{ name: "TENDER" }]);
  expect(deleteSecurityPolicy([policy], "Tender")).toEqual([]);
  // Line separators, tabs and control characters count as blanks: a run becomes one space, and
  // those at the end go.
  expect(policyName("a\u2028 \t b\u0000")).toBe("a b");
});

// "Abcdefghij1" has three kinds of character but a length of 11, one short of strong.
test.each([
  ["", ""],
  ["abc", "Weak"],
  ["abcdefg1", "Medium"],
  ["Abcdefghij1", "Medium"],
  ["Abcdefghijk1", "Strong"],
])("the password %j is %j", (password, strength) => expect(passwordStrength(password)).toBe(strength));

test("an exported ID has a name that every system takes", () => {
  // The second name consists of forbidden characters alone and so tests the fallback.
  expect(["Ada: Lane", '\\/:*?"<>|'].map(idFileName)).toEqual(["Ada  Lane", "digital-id"]);
});
