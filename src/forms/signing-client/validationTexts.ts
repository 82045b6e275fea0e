/*
 * Words the outcome of collecting validation data, once for a new signature and once for a file
 * that was signed before. Both notes start with what was added or is missing and end with revoked
 * certificates, if there are any.
 */
import type { SignResult } from "@quorvel/core/bridge/signing";
import type { AddedValidation } from "@quorvel/forms/digital/validation-data/addValidationData";

const MAX_NAMES = 3;

/** What the person is told of the validation data of a new signature. */
export function validationNote(validation: (SignResult & { ok: true })["validation"]): string {
  if (!validation) return "";
  const { missing, where, revoked = [] } = validation;
  // With 5 missing names the note lists the first 3 and ends with "and 2 more".
  const more = missing.length > MAX_NAMES ? ` and ${missing.length - MAX_NAMES} more` : "";
  const place = where === "signature" ? "Validation data is inside the signature." : "Validation data added.";
  // A missing answer takes the place of the success sentence; the two are not shown together.
  const note = missing.length > 0 ? `No revocation answer for ${firstOf(missing)}${more}.` : place;
  return `${note}${revokedNote(revoked)}`;
}

function revokedNote(names: readonly string[]): string {
  return names.length > 0 ? ` Revoked: the certificate of ${firstOf(names)}.` : "";
}

/** What came of adding validation data to a signed file. */
export function validationResultNote({ written, signatures }: Pick<AddedValidation, "written" | "signatures">): string {
  // Several signatures can lack data for the same certificate, so each name is kept once before
  // the list is cut to three.
  const missing = firstOf([...new Set(signatures.flatMap((signature) => signature.missing))]);
  const revoked = [...new Set(signatures.flatMap((signature) => signature.revoked))];
  return `${addedNote(written, missing)}${revokedNote(revoked)}`;
}

function addedNote(written: boolean, missing: string): string {
  if (written) return missing ? `Validation data added; none for ${missing}.` : "Validation data added.";
  return missing ? `No revocation answer for ${missing}.` : "The validation data was already in the file.";
}

function firstOf(names: readonly string[]): string {
  return names.slice(0, MAX_NAMES).join(", ");
}
