import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";

/** Left, bottom, right, top. */
export type SignatureRect = readonly [number, number, number, number];

/** Where a signature field shows. */
export interface UnsignedField {
  /** Its full name; "" for a field without one. */
  readonly field: string;
  /** Counted from 0; null for a field that is on no page. */
  readonly page: number | null;
  readonly rect: SignatureRect | null;
  /** It still names whoever signed it, but the signature is gone: the file was joined of others, or taken out of one. */
  readonly showsSigner?: true;
}

/** The changes that a certification still allows: 1 none, 2 filling in and signing, 3 markups as well. */
export type DocMdpLevel = 1 | 2 | 3;

/** The form fields that a signature locks. */
export interface FieldLock {
  readonly action: "All" | "Include" | "Exclude";
  readonly fields: readonly string[];
}

/** Four numbers: start and length of each of the two parts of the file that are signed. */
export type SignedRanges = readonly [number, number, number, number];

export interface SignatureEntry extends UnsignedField {
  /** The object number of the signature dictionary; null when it stands in the field itself. */
  readonly sigObject: number | null;
  readonly invisible: boolean;
  readonly type: "Sig" | "DocTimeStamp";
  readonly filter: string | null;
  readonly subFilter: string | null;
  /** Null unless it fits the signed file. */
  readonly byteRange: SignedRanges | null;
  /** The signature itself. */
  readonly contents: Uint8Array | null;
  /** The signing time as the dictionary tells it, a PDF date. */
  readonly m: string | null;
  readonly name: string | null;
  readonly reason: string | null;
  readonly location: string | null;
  readonly contactInfo: string | null;
  /** Null for an approval signature. */
  readonly docMdp: DocMdpLevel | null;
  readonly lock: FieldLock | null;
  /** Certificates that stand beside the signature, as old kinds have them. */
  readonly certs: readonly Uint8Array[];
}

/** What a file says about its signatures. */
export interface SignatureScan {
  /** In the order in which their signed bytes end. */
  readonly signatures: readonly SignatureEntry[];
  readonly unsigned: readonly UnsignedField[];
  /** Of the file's own store of validation data. */
  readonly dssCerts: readonly Uint8Array[];
  readonly dssCrls: readonly Uint8Array[];
}

/** One revision of a file, opened. */
export interface RevisionObjects {
  readonly objects: PdfObjects;
  readonly bytes: Uint8Array;
}

export type ChangeKind = "content" | "validation" | "signature" | "form" | "annotation" | "appearance";

/** An object that differs between a signed revision and the file as it is now. */
export interface ObjectChange {
  readonly object: number;
  readonly kind: ChangeKind;
  /** A short text for the person, such as "Page content". */
  readonly type: string;
  /** The signed revision has no such object. */
  readonly added: boolean;
}

export interface RevisionChanges {
  /** By object number. */
  readonly changes: readonly ObjectChange[];
  /** Full names of the form fields whose value changed, sorted. */
  readonly changedFields: readonly string[];
}

export type PermissionStatus = "unmodified" | "allowed" | "warning" | "disallowed";

/** Whether a signature allows what was changed after it. */
export interface PermissionRating {
  readonly status: PermissionStatus;
  readonly offending: readonly ObjectChange[];
  readonly lockedFieldsChanged: readonly string[];
}
