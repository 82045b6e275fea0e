import { rectFromArray } from "@quorvel/core/geometry/rect";
import { isPlainObject } from "@quorvel/core/plainObject";
import { askServer, readAnswer } from "../../server-sign-in/serverRequests";
import { pdfIn, type SignaturePlace } from "./signingRequests";

/** What somebody sees who was sent a link to sign. */
export interface LinkedDrawing {
  readonly title: string;
  readonly from: string;
  readonly name: string;
  /** Of the signer among all, counted from 1. */
  readonly position: number;
  readonly of: number;
  /** Null when the server names no place that could be one. */
  readonly field: SignaturePlace | null;
}

/** A link of a session server. Its token is all that its requests carry. */
export interface SignerLink {
  readonly server: string;
  readonly token: string;
}

export type SignatureKind = "typed" | "drawn" | "picture";

const pathOf = ({ token }: SignerLink) => `/api/sign/${encodeURIComponent(token)}`;

export async function openLink(link: SignerLink, signal?: AbortSignal): Promise<LinkedDrawing> {
  const { title, from, name, position, of, field } = await readAnswer(
    await askServer(link.server, pathOf(link), { signal }),
  );
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  const count = (value: unknown) => (typeof value === "number" && value >= 1 ? Math.floor(value) : 1);
  return {
    ...{ title: text(title), from: text(from), name: text(name) },
    ...{ position: count(position), of: count(of), field: readPlace(field) },
  };
}

function readPlace(value: unknown): SignaturePlace | null {
  const { page, rect } = isPlainObject(value) ? value : {};
  if (typeof page !== "number" || !Number.isInteger(page)) return null;
  if (!Array.isArray(rect) || rect.length !== 4 || !rect.every(Number.isFinite)) return null;
  return { page, rect: rectFromArray(rect) };
}

export async function fetchLinkedPdf(link: SignerLink, signal?: AbortSignal): Promise<Uint8Array> {
  return pdfIn(await askServer(link.server, `${pathOf(link)}/pdf`, { signal }));
}

/** The picture is a data address. */
export async function signLink(link: SignerLink, kind: SignatureKind, image: string): Promise<void> {
  await askServer(link.server, pathOf(link), { body: { kind, image } });
}

export async function declineLink(link: SignerLink, reason: string): Promise<void> {
  await askServer(link.server, `${pathOf(link)}/decline`, { body: { reason } });
}
