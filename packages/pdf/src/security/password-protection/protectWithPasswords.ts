/*
 * Turns a plain PDF into a copy encrypted with AES-256. The passwords are checked before the file
 * is read, then the key entries are made from their bytes, and the new protection is opened once
 * before encryptCopy gets it. The same p must reach makeR6Values, openAgain and encryptDict,
 * because unlocking combines P with the sealed copy in perms.
 */
import { sameBytes } from "@quorvel/core/bytes";
import { hexText } from "@quorvel/core/hexText";
import { PdfObjects } from "../../objects/reader/pdfObjects";
import { dictFromRecord, isStringValue, nameValue, type PdfDict, type PdfString } from "../../objects/syntax/pdfValue";
import { DocumentSecurity } from "../document-security/documentSecurity";
import { encryptCopy } from "../document-security/encryptCopy";
import { drawBytes, type RandomSource, secureRandom } from "../standard-handler/randomSource";
import { StandardDecryptor } from "../standard-handler/standardDecryptor";
import { checkPassword, PasswordRuleError } from "./passwordRules";
import { DEFAULT_PERMISSIONS, type FilePermissions, permissionBits, restrictsPermissions } from "./permissions";
import { makeR6Values, type Revision6Values } from "./revision6Values";

export interface ProtectionOptions {
  /** Needed to open the file; empty when anyone may. */
  readonly openPassword?: string;
  /** Needed for full rights. */
  readonly permissionsPassword?: string;
  readonly permissions?: FilePermissions;
  /** Told which share of the file is encrypted. */
  readonly onProgress?: (share: number) => void;
}

/** A plain file encrypted with AES-256 under new passwords. */
export function protectWithPasswords(
  bytes: Uint8Array,
  { openPassword = "", permissionsPassword = "", permissions = DEFAULT_PERMISSIONS, onProgress }: ProtectionOptions,
  random: RandomSource = secureRandom,
): Uint8Array {
  if (!openPassword && !permissionsPassword) {
    throw new PasswordRuleError("Type an open password or a permissions password.");
  }
  // The rights are compared as bits, so with the other defaults kept, refusing fillForms while
  // annotate stays true restricts nothing: bit 256 is set either way.
  if (restrictsPermissions(permissions) && !permissionsPassword) {
    throw new PasswordRuleError("A permissions password is needed to restrict what the file allows.");
  }
  const openBytes = checkPassword(openPassword, "open password");
  // An empty permissions password would give the owner role to anyone who opens the file without
  // typing one.
  const fullRightsPassword = permissionsPassword || randomPassword(random);
  const fullRightsBytes = checkPassword(fullRightsPassword, "permissions password");
  // Unlocking tries a password as user first, so a shared one would never give the owner role. The
  // bytes are compared after preparation: a no-break space and a plain space make the same
  // password.
  if (sameBytes(openBytes, fullRightsBytes)) {
    throw new PasswordRuleError("The permissions password must differ from the open password.");
  }

  const storedId = storedFileId(bytes);
  const p = permissionBits(permissions);
  const values = makeR6Values(openBytes, fullRightsBytes, p, random);
  const fresh = stringValue(drawBytes(random, 16));
  // The second string is new for each copy; a file without a usable ID gets the fresh one twice.
  const id = [storedId ?? fresh, fresh];
  const handler = openAgain(values, p, fullRightsPassword);
  return encryptCopy(bytes, new DocumentSecurity(handler, encryptDict(values, p), id, true, "2.0"), random, onProgress);
}

/** Shown to nobody and kept nowhere: nobody but the owner of a permissions password gets past the permissions. */
function randomPassword(random: RandomSource): string {
  return hexText(drawBytes(random, 24));
}

/** The first ID string of the plain file, which stays with a file for life; null when it has none. */
export function storedFileId(bytes: Uint8Array): PdfString | null {
  const reader = PdfObjects.open(bytes);
  if (reader.encrypted) throw new Error("the file is already encrypted");
  if (!reader.trailer) throw new Error("the file has no trailer");
  const id = reader.array(reader.trailer.entries.get("ID"))?.map((value) => reader.resolve(value));
  // An ID counts only when it is exactly two strings.
  return id?.length === 2 && id.every(isStringValue) ? id[0]! : null;
}

/** Opens the new protection as a reader would, before anything is encrypted under it. */
function openAgain(values: Revision6Values, p: number, password: string): StandardDecryptor {
  // Unlocking revision 6 doesn't read id, so it can stay empty. The other values must agree with
  // encryptDict, or the check would cover a protection other than the one written.
  const handler = StandardDecryptor.open(
    {
      ...values,
      filter: "Standard",
      v: 5,
      r: 6,
      length: 256,
      p,
      encryptMetadata: true,
      stmMethod: "aes256",
      strMethod: "aes256",
      cfLength: 32,
      id: new Uint8Array(0),
    },
    password,
  );
  if (!handler) throw new Error("the new protection could not be checked");
  return handler;
}

/**
 * Strings and streams share one filter. Its Length counts bytes and the outer one bits: 32 * 8 =
 * 256.
 */
function encryptDict({ o, u, oe, ue, perms }: Revision6Values, p: number): PdfDict {
  const filter = dictFromRecord({
    Type: nameValue("CryptFilter"),
    CFM: nameValue("AESV3"),
    AuthEvent: nameValue("DocOpen"),
    Length: 32,
  });
  return dictFromRecord({
    Filter: nameValue("Standard"),
    V: 5,
    R: 6,
    Length: 256,
    CF: dictFromRecord({ StdCF: filter }),
    StmF: nameValue("StdCF"),
    StrF: nameValue("StdCF"),
    O: stringValue(o),
    U: stringValue(u),
    OE: stringValue(oe),
    UE: stringValue(ue),
    P: p,
    Perms: stringValue(perms),
    EncryptMetadata: true,
  });
}

function stringValue(bytes: Uint8Array): PdfString {
  return { kind: "string", bytes };
}
