/*
 * Checks password protection from the outside: a small plain file is protected, reopened with
 * various passwords, and judged by the role, the permissions and the unchanged content. Further
 * tables pin down which passwords are refused, with the exact message, and which are taken. The
 * last test fixes the numbers that permission choices turn into.
 */
import { describe, expect, test } from "vitest";
import { decryptWithPassword } from "../document-security/unlocking";
import { contentOf, plainFile, SITE_PLAN } from "../testFiles";
import { checkPassword, PasswordRuleError } from "./passwordRules";
import { DEFAULT_PERMISSIONS, permissionBits } from "./permissions";
import { protectWithPasswords } from "./protectWithPasswords";

const PLAIN = plainFile(SITE_PLAN);
const NO_PRINTING = { ...DEFAULT_PERMISSIONS, print: "none" } as const;

/**
 * Gives the bare status when the file does not unlock. Otherwise it first checks that the
 * decrypted content equals the plain file's, so each successful opening below also tests the round
 * trip.
 */
function open(bytes: Uint8Array, password: string) {
  const result = decryptWithPassword(bytes, password);
  if (result.status !== "unlocked") return result.status;
  expect(contentOf(result.bytes)).toEqual(contentOf(PLAIN));
  return { role: result.lock.role, prints: result.lock.allows("print"), p: result.lock.permissions };
}

describe("a protected file", () => {
  test("with an open password alone allows everything to whoever opens it", () => {
    const file = protectWithPasswords(PLAIN, { openPassword: "stra\u00dfe\u00a01" });
    expect(Buffer.from(file.subarray(0, 8)).toString()).toBe("%PDF-2.0");
    // Typed with a no-break space when protecting and an ordinary one here: both must prepare to
    // the same password.
    expect(open(file, "stra\u00dfe 1")).toEqual({ role: "user", prints: true, p: -4 });
    expect(open(file, "")).toBe("password");
  });

  test("with a permissions password alone opens for anyone, restricted", () => {
    const file = protectWithPasswords(PLAIN, { permissionsPassword: "boss", permissions: NO_PRINTING });
    // Without an open password the empty one unlocks the file, but only in the user role, which
    // the restrictions bind.
    expect(open(file, "")).toMatchObject({ role: "user", prints: false });
    expect(open(file, "boss")).toMatchObject({ role: "owner", prints: true });
  });

  test("is not protected twice", () => {
    const file = protectWithPasswords(PLAIN, { openPassword: "a" });
    expect(() => protectWithPasswords(file, { openPassword: "b" })).toThrow("the file is already encrypted");
    // Empty input fails for its missing trailer, not as an encrypted file.
    expect(() => protectWithPasswords(new Uint8Array(0), { openPassword: "b" })).toThrow("the file has no trailer");
  });

  // In the last case the soft hyphen disappears in preparation, so both passwords come down to
  // "ab" and count as the same.
  test.each([
    [{}, "Type an open password or a permissions password."],
    [
      { openPassword: "a", permissions: NO_PRINTING },
      "A permissions password is needed to restrict what the file allows.",
    ],
    [
      { openPassword: "a\u00adb", permissionsPassword: "ab" },
      "The permissions password must differ from the open password.",
    ],
  ])("needs passwords that make sense: %j", (options, message) => {
    expect(() => protectWithPasswords(PLAIN, options)).toThrow(new PasswordRuleError(message));
  });
});

// The length limit is on bytes, so 128 letters are one too many. The last entry consists only of
// characters that preparation removes: something was typed but nothing remains, unlike the empty
// password, which is accepted below.
test.each([
  ["a\u0007", "The open password has a character that cannot be used in a password (U+0007)."],
  ["\u0221", "The open password has a character that cannot be used in a password (U+0221)."],
  ["\ud800", "The open password has a character that cannot be used in a password (U+D800)."],
  ["\u05d0a\u05d1", "The open password mixes right-to-left letters with left-to-right letters."],
  ["\u05d0\u05d11", "The open password has right-to-left letters, so it must start and end with one."],
  ["x".repeat(128), "The open password is too long (at most 127 bytes)."],
  [`a${"\u00ad".repeat(1024)}b`, "The open password cannot be used."],
  ["\u200b\u00ad", "The open password cannot be used."],
])("refuses the password %j", (typed, message) => {
  expect(() => checkPassword(typed, "open password")).toThrow(new PasswordRuleError(message));
});

// These come back unchanged as UTF-8. 127 bytes is the longest allowed, and the digit is fine
// between right-to-left letters because the text starts and ends with one.
test.each(["", "x".repeat(127), "\u05d0 1 \u05d1", "\u00e9t\u00e9 2"])("takes the password %j", (typed) => {
  expect(new TextDecoder().decode(checkPassword(typed, "open password"))).toBe(typed);
});

test("permission bits", () => {
  const nothing = permissionBits({
    print: "none",
    modify: false,
    copy: false,
    annotate: false,
    fillForms: false,
    accessibility: false,
    assemble: false,
  });
  // -4 has all bits set but the lowest two. Refusing everything clears 4 + 8 + 16 + 32 + 256 + 512
  // + 1024 + 2048 = 3900 more, which gives -3904.
  expect([permissionBits(DEFAULT_PERMISSIONS), nothing]).toEqual([-4, -3904]);
});
