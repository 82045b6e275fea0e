/*
 * Drafts, sends on, watches, voids and downloads DocuSign envelopes for one signed-in person. The
 * calls on envelopes share one path: the sign-in host tells which account to use and where it
 * lives, and the requests then go to that account's own address. The account is looked up at the
 * first need and kept as long as the client. A caller makes the draft first, since the id it
 * returns is what the other envelope calls take.
 */
import { bytesToBase64 } from "@quorvel/core/bytes";
import { pathSegment } from "../pathSegment";
import type { Http } from "./connectors/http";
import { memberText, ServiceApi, type ServiceRecord } from "./connectors/ServiceApi";
import { docuSignAddress } from "./serviceAddresses";

export interface DocuSignAccount {
  readonly accountId: string;
  /**
   * The scheme and host that the account's requests start from; #findAccount lets through only
   * https.
   */
  readonly baseUri: string;
  readonly name: string;
}

export interface EnvelopeStatus {
  /**
   * DocuSign's own word, such as "completed", passed on unchanged.
   */
  readonly status: string;
  /** An ISO 8601 text, or empty. */
  readonly changed: string;
}

const MAX_SUBJECT = 100;
const MAX_REASON = 200;

/** DocuSign's envelopes, with the sign-in of one person. */
export class DocuSignClient {
  #account: DocuSignAccount | null = null;

  constructor(
    private readonly http: Http,
    private readonly environment?: string,
  ) {}

  async defaultAccount(): Promise<DocuSignAccount> {
    // Set only after the answer is in: a failed lookup leaves null, so the next call asks again.
    this.#account ??= await this.#findAccount();
    return this.#account;
  }

  async #findAccount(): Promise<DocuSignAccount> {
    const signIn = new ServiceApi("DocuSign", docuSignAddress(this.environment), this.http);
    const accounts = signIn.listIn(await signIn.record("/oauth/userinfo"), "accounts");
    // Without a default, the first account listed is taken.
    const account = accounts.find(({ is_default }) => is_default === true) ?? accounts[0];
    if (!account) throw new Error("DocuSign: this sign-in has no eSignature account.");
    const baseUri = memberText(account, "base_uri");
    // The person's sign-in goes there.
    if (!baseUri.startsWith("https://")) throw new Error("DocuSign: the address of the account is not a safe one.");
    return { accountId: memberText(account, "account_id"), baseUri, name: memberText(account, "account_name") };
  }

  async api(): Promise<string> {
    const { accountId, baseUri } = await this.defaultAccount();
    return `${baseUri}/restapi/v2.1/accounts/${pathSegment(accountId)}`;
  }

  /** Gives the id of the envelope. It reaches nobody until the person sends it from there. */
  async createDraft(name: string, bytes: Uint8Array, subject = `Please sign: ${name}`): Promise<string> {
    // The extension travels in a field of its own: "Plan.PDF" becomes "Plan" with "pdf".
    const document = {
      documentId: "1",
      name: name.replace(/\.pdf$/i, ""),
      fileExtension: "pdf",
      documentBase64: bytesToBase64(bytes),
    };
    // "created" keeps it a draft; "sent" would mail it at once. The default subject spends 13 of
    // the 100 characters on its opening, which leaves 87 for the name.
    const json = { emailSubject: subject.slice(0, MAX_SUBJECT), status: "created", documents: [document] };
    const answer = await (await this.#envelopes()).record("/envelopes", { json });
    return needed(answer, "envelopeId");
  }

  /** The address where the person names the signers and sends the envelope. */
  async senderView(envelopeId: string, returnUrl: string): Promise<string> {
    const place = `/envelopes/${pathSegment(envelopeId)}/views/sender`;
    return needed(await (await this.#envelopes()).record(place, { json: { returnUrl } }), "url");
  }

  async status(envelopeId: string): Promise<EnvelopeStatus> {
    const answer = await (await this.#envelopes()).record(`/envelopes/${pathSegment(envelopeId)}`);
    // The status must be there, while a missing date is let through.
    return { status: needed(answer, "status"), changed: memberText(answer, "statusChangedDateTime") };
  }

  async void(envelopeId: string, reason: string): Promise<void> {
    // Trimmed before it is cut, so spaces in front use up none of the 200 characters, and a blank
    // reason is refused before any request.
    const told = reason.trim().slice(0, MAX_REASON);
    if (!told) throw new Error("Give a reason; DocuSign shows it to the signers.");
    const json = { status: "voided", voidedReason: told };
    await (await this.#envelopes()).ask(`/envelopes/${pathSegment(envelopeId)}`, { method: "PUT", json });
  }

  async signedPdf(envelopeId: string): Promise<Uint8Array> {
    // DocuSign joins the envelope's documents into one PDF under this name.
    const place = `/envelopes/${pathSegment(envelopeId)}/documents/combined`;
    return (await (await this.#envelopes()).ask(place)).bytes();
  }

  async #envelopes(): Promise<ServiceApi> {
    return new ServiceApi("DocuSign", await this.api(), this.http);
  }
}

/**
 * Turns a missing or empty member into an error here, before it could end up in a path or a
 * window.
 */
function needed(answer: ServiceRecord, key: string): string {
  const text = memberText(answer, key);
  if (!text) throw new Error("DocuSign gave an answer that can't be read. Try again.");
  return text;
}
