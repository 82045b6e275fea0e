/*
 * Carries a sender's calls to the session server: sending a drawing, listing requests, fetching
 * the signed copy, cancelling and asking a signer again. They share one way of naming the sender,
 * by sign-in or else by a kept key, and sending is what stores that key for the later calls.
 * Answers are checked before they are returned, and one of the wrong shape throws the same error.
 */
import { isPdfContent } from "@app/model/pdfFiles";
import { bytesToBase64 } from "@quorvel/core/bytes";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { askServer, readAnswer, readJsonAnswer, type ServerAnswer } from "../../server-sign-in/serverRequests";
import { authHeaders } from "../../server-sign-in/signIns";
import { readRequest, readRequests, type SentRequest } from "./requestRecords";
import { keepSenderKey, type Sender, senderKeyOf } from "./senderKeys";

/** Where somebody signs, in the page's own points. */
export interface SignaturePlace {
  readonly page: PageIndex;
  readonly rect: Rect;
}

/** Somebody who is asked to sign. */
export interface SignerToAsk {
  readonly name: string;
  readonly email: string;
  readonly role?: string;
  /** Those with a lower number sign first. */
  readonly order?: number;
  readonly place: SignaturePlace;
}

export interface DrawingToSign {
  readonly title: string;
  readonly pdf: Uint8Array;
  readonly signers: readonly SignerToAsk[];
}

const UNREADABLE = "The session server's answer could not be read.";
/** Written as text, a larger one is more than browsers can hold. */
const MAX_PDF = 256 * 1024 * 1024;

function senderHeaders(sender: Sender): Readonly<Record<string, string>> {
  const headers = authHeaders(sender.server, sender.email.trim());
  // The key stands in for a sign-in, so it is looked up only when there is no Authorization
  // header. Without either, the other headers go alone.
  const key = "Authorization" in headers ? null : senderKeyOf(sender);
  return key ? { ...headers, "X-Quorvel-Sender-Key": key } : headers;
}

/**
 * Sending and listing use the same path, and only the body tells them apart here; cancelling and
 * asking again pass an empty object for that reason.
 */
const ask = (sender: Sender, path: string, body?: object) =>
  askServer(sender.server, path, { headers: senderHeaders(sender), body });

function requestIn(answer: ServerAnswer): SentRequest {
  const request = readRequest(answer);
  if (!request) throw new Error(UNREADABLE);
  return request;
}

export async function sendRequest(sender: Sender, { title, pdf, signers }: DrawingToSign): Promise<SentRequest> {
  // Checked before the conversion, since base64 makes 4 characters of 3 bytes: exactly 256 MiB
  // still passes and becomes about 358 million characters.
  if (pdf.length > MAX_PDF) throw new Error("The drawing is over 256 MB, which is too large to be sent for signing.");
  // The server gets each place as a field whose rect is a list in the order x1, y1, x2, y2; the
  // signer's other properties go as they are.
  const asked = signers.map(({ place: { page, rect }, ...signer }) => ({
    ...signer,
    field: { page, rect: [rect.x1, rect.y1, rect.x2, rect.y2] },
  }));
  const drawing = { title, pdf: bytesToBase64(pdf), signers: asked };
  const answer = await readAnswer(await ask(sender, "/api/sign-requests", drawing));
  // Kept before the request is read, so that the key isn't lost if the rest of the answer is
  // unreadable. Anything that isn't a key is ignored.
  keepSenderKey(sender, answer.senderKey);
  return requestIn(answer);
}

export async function listRequests(sender: Sender): Promise<readonly SentRequest[]> {
  const list = await readJsonAnswer(await ask(sender, "/api/sign-requests"));
  // An empty list would tell the watch that nothing is out; throwing makes it keep what it holds
  // and ask again.
  if (!Array.isArray(list)) throw new Error(UNREADABLE);
  return readRequests(list);
}

const pathOf = (id: string) => `/api/sign-requests/${encodeURIComponent(id)}`;

export async function fetchSignedCopy(sender: Sender, id: string): Promise<Uint8Array> {
  return pdfIn(await ask(sender, `${pathOf(id)}/pdf`));
}

export async function cancelRequest(sender: Sender, id: string): Promise<SentRequest> {
  return requestIn(await readAnswer(await ask(sender, `${pathOf(id)}/cancel`, {})));
}

/** Sends the signer a new link, or a reminder of the one that they have. */
export async function askAgain(
  sender: Sender,
  id: string,
  signer: number,
  how: "resend" | "remind",
): Promise<SentRequest> {
  return requestIn(await readAnswer(await ask(sender, `${pathOf(id)}/signers/${signer}/${how}`, {})));
}

/** The key of somebody who takes part in a live session, for its owner to hand on. */
export async function fetchSenderKey(owner: Sender, sessionId: string, email: string): Promise<string> {
  const path = `/api/sessions/${encodeURIComponent(sessionId)}/sender-key`;
  const { senderKey } = await readAnswer(
    await askServer(owner.server, path, { headers: authHeaders(owner.server, owner.email.trim()), body: { email } }),
  );
  if (typeof senderKey !== "string") throw new Error(UNREADABLE);
  return senderKey;
}

export async function pdfIn(answer: Response): Promise<Uint8Array> {
  const bytes = new Uint8Array(await answer.arrayBuffer());
  // Judged by the bytes themselves, so an answer that holds something other than a PDF never
  // reaches the viewer as a drawing.
  if (!isPdfContent(bytes)) throw new Error(UNREADABLE);
  return bytes;
}
