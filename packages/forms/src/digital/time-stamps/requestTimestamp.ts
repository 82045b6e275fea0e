/*
 * Asks a server for a time stamp over the SHA-256 digest of some data and gives back only a token
 * that answers this very request and verifies. The request carries a random nonce; `ask` sends it,
 * `tokenOf` checks the status, the token's type and the nonce in the answer, and
 * `checkTimestampToken` then compares the token with the data itself. A server that can't be
 * reached, refuses or answers with something else ends in a `TimestampError` that says which.
 */
import { hexText } from "@quorvel/core/hexText";
import { secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";
import {
  child,
  type DerNode,
  isUniversal,
  parseDer,
  readIntegerHex,
  readOid,
  readSmallInt,
  TAG,
} from "../asn1/derReader";
import { encode, w } from "../asn1/derWriter";
import { CMS } from "../cms/identifiers";
import { parseSignedData } from "../cms/signedData";
import { digestAlgorithm } from "../keys/provider/algorithms";
import { digest } from "../keys/provider/digests";
import { checkTimestampToken } from "./checkTimestampToken";

export class TimestampError extends Error {
  override readonly name = "TimestampError";
}

/** Sends a request to a time stamp server. */
export type TimestampFetch = (
  url: string,
  request: {
    readonly method: "POST";
    readonly headers: { readonly "Content-Type": "application/timestamp-query" };
    readonly body: Uint8Array<ArrayBuffer>;
  },
) => Promise<Pick<Response, "ok" | "status" | "arrayBuffer">>;

const NONCE_BYTES = 8;

/** Gets a DER time stamp token over some data, which itself isn't sent. Throws a `TimestampError`. */
export async function requestTimestamp(url: string, data: Uint8Array, fetch: TimestampFetch): Promise<Uint8Array> {
  const nonce = secureRandom(NONCE_BYTES);
  // A DER INTEGER is signed, so with the top bit set these eight bytes would read as a negative
  // number.
  nonce[0]! &= 0x7f;
  const imprint = w.seq(digestAlgorithm("SHA-256"), w.octets(await digest("SHA-256", data)));
  const wantsCertificate = encode(0, false, TAG.BOOLEAN, Uint8Array.of(0xff));
  const body = new Uint8Array(w.seq(w.int(1), imprint, w.int(nonce), wantsCertificate));
  const answer = await ask(url, body, fetch);
  // Leading zeros go, as the text is compared with the hex of the INTEGER read back: bytes 05 1f …
  // give "51f…", and eight zero bytes give "0".
  const token = tokenOf(answer, hexText(nonce).replace(/^0+/, "") || "0");
  const check = await checkTimestampToken(token, data);
  if (!check?.valid) throw new TimestampError("The time stamp does not verify");
  return token;
}

async function ask(url: string, body: Uint8Array<ArrayBuffer>, fetch: TimestampFetch): Promise<Uint8Array> {
  const headers = { "Content-Type": "application/timestamp-query" } as const;
  const response = await fetch(url, { method: "POST", headers, body }).catch(unreachable);
  if (!response.ok) throw new TimestampError(`The time stamp server answered ${response.status}`);
  return new Uint8Array(await response.arrayBuffer().catch(unreachable));
}

function unreachable(): never {
  throw new TimestampError("The time stamp server could not be reached");
}

function tokenOf(answer: Uint8Array, nonce: string): Uint8Array {
  try {
    const response = parseDer(answer);
    const status = readSmallInt(child(child(response, 0, "status"), 0, "status"));
    // RFC 3161 grants with 0, and with 1 when the server changed something; other values bring no
    // token.
    if (status !== 0 && status !== 1) throw new TimestampError("The time stamp server refused the request");
    const token = response.children[1];
    const type = token?.children[0];
    if (!token || !isUniversal(type, TAG.OID) || readOid(type) !== CMS.signedData) {
      throw new TimestampError("The time stamp server sent no token");
    }
    if (!holdsNonce(token, nonce)) throw new TimestampError("The time stamp does not answer this request");
    return token.bytes.slice();
  } catch (error) {
    // The refusals above keep their own message; what the parsers throw becomes the general one
    // below.
    if (error instanceof TimestampError) throw error;
    throw new TimestampError("The time stamp server's answer could not be read");
  }
}

/** The nonce stands somewhere behind the time, among values that may be left out. */
function holdsNonce(token: DerNode, nonce: string): boolean {
  const info = parseDer(parseSignedData(token.bytes).eContent ?? new Uint8Array());
  // The first five children are skipped, as the version and the serial number are INTEGERs too and
  // must not pass for the nonce.
  return info.children.slice(5).some((part) => isUniversal(part, TAG.INTEGER) && readIntegerHex(part) === nonce);
}
