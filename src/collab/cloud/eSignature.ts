import type { CloudAccount } from "@app/model/hub/accounts";
import { showToast } from "@app/state/app-store/toasts";
import { askInDialog } from "@app/state/dialogQuestion";
import { bumpHubVersion, hubStore } from "@app/state/hubStore";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { LibraryItem } from "../library/store/libraryItems";
import { markedUpFile } from "../library/store/markedUpFile";
import { announceChange, library, localStore } from "../library/store/opened";
import { oneAtATime } from "../oneAtATime";
import { httpOf } from "./connectors/accountAccess";
import { HttpError } from "./connectors/cloudConnector";
import { DocuSignClient } from "./docuSignClient";
import { serviceState } from "./serviceCatalogue";

/** A file of the library that was sent to be signed. */
export interface SentEnvelope {
  readonly fileId: string;
  /** The id of the account that it was sent with. */
  readonly account: string;
  readonly envelopeId: string;
  readonly status: string;
  readonly sent: string;
}

const ENVELOPES = "envelopes";

/** At most one for each file. */
export async function envelopes(): Promise<readonly SentEnvelope[]> {
  return envelopesIn(await localStore().getKv(ENVELOPES));
}

function envelopesIn(kept: unknown): readonly SentEnvelope[] {
  return Array.isArray(kept) ? kept.filter(isEnvelope) : [];
}

function isEnvelope(value: unknown): value is SentEnvelope {
  if (!isPlainObject(value)) return false;
  const { fileId, account, envelopeId, status, sent } = value;
  return [fileId, account, envelopeId, status, sent].every((member) => typeof member === "string");
}

async function changeEnvelopes(change: (kept: readonly SentEnvelope[]) => readonly SentEnvelope[]): Promise<void> {
  await localStore().changeKv(ENVELOPES, (kept) => change(envelopesIn(kept)));
  announceChange();
  bumpHubVersion();
}

// ---- Sending

const MB = 1024 * 1024;
const MAX_MB = 25;
const MAX_PAGES = 2000;

/**
 * The person names the signers at DocuSign, in a window of its own. It opens last: whatever is asked before, as about hidden
 * markups, is asked in this one.
 */
export async function sendForSignature(item: LibraryItem, accountId: string): Promise<SentEnvelope> {
  const account = docuSignAccount(accountId);
  const bytes = await markedUpFile(item, { leavesOutHidden: true });
  await refuseTooLarge(bytes);
  const view = account.mode === "live" ? await openView(item.name) : null;
  try {
    const client = await clientOf(account);
    const envelopeId = await client.createDraft(item.name, bytes);
    const address = await client.senderView(envelopeId, `${location.origin}${location.pathname}#/documents`);
    // Anything but a page of the web would run as a part of this application.
    if (!address.startsWith("https://")) throw new Error("DocuSign gave an address that can't be opened.");
    const sent = new Date().toISOString();
    const envelope = { fileId: item.id, account: account.id, envelopeId, status: "sent", sent };
    await changeEnvelopes((kept) => [...kept.filter(({ fileId }) => fileId !== item.id), envelope]);
    view?.show(address);
    return envelope;
  } catch (error) {
    view?.close();
    throw error;
  }
}

async function refuseTooLarge(bytes: Uint8Array): Promise<void> {
  if (bytes.length > MAX_MB * MB) {
    const size = (bytes.length / MB).toFixed(1);
    throw new Error(`DocuSign takes files up to ${MAX_MB} MB; this one is ${size} MB.`);
  }
  const pages = await pageCountOf(bytes);
  if (pages > MAX_PAGES) throw new Error(`DocuSign takes up to ${MAX_PAGES} pages; this one has ${pages}.`);
}

async function pageCountOf(bytes: Uint8Array): Promise<number> {
  const { openPlainDocument } = await import("@quorvel/viewer/document/opening/plainDocument");
  const { document, close } = await openPlainDocument(bytes).catch((cause) => {
    const isProtected = cause instanceof Error && cause.name === "PasswordException";
    const why = isProtected ? "needs a password, so DocuSign can't open it" : "could not be read as a PDF";
    throw new Error(`The file ${why}. Nothing was sent.`, { cause });
  });
  const { numPages } = document;
  await close();
  return numPages;
}

/** Browsers open windows only soon after a click: a big drawing may have taken too long for that. */
async function openView(name: string) {
  const text = `${name} is ready. You name the signers at DocuSign, in a window of its own.`;
  const question = { title: "Go on at DocuSign?", text, action: "Open DocuSign" };
  let opened = window.open("", "_blank");
  if (!opened && !(await askInDialog(question))) throw new Error("Nothing was sent.");
  opened ??= window.open("", "_blank");
  if (!opened) throw new Error("The DocuSign window was blocked. Allow pop-ups for this site and try again.");
  opened.document.title = "DocuSign";
  opened.document.body.textContent = "The drawing is on its way to DocuSign...";
  opened.opener = null;
  return {
    show: (address: string) => opened.location.replace(address),
    close: () => opened.close(),
  };
}

// ---- What became of it

const STATUS_TEXTS: Readonly<Record<string, string>> = {
  created: "Draft",
  sent: "Sent",
  delivered: "Opened",
  signed: "Signed",
  completed: "Completed",
  declined: "Declined",
  voided: "Voided",
};

/** As people read it: "Opened". */
export function envelopeStatusText(status: string): string {
  return STATUS_TEXTS[status] ?? status;
}

/** Asks for the status. Null once all have signed, when the person is told that the signed copy lies beside the file. */
export function refreshEnvelope(envelope: SentEnvelope): Promise<SentEnvelope | null> {
  const { envelopeId } = envelope;
  // Whoever asks twice, or in two windows, gets one copy.
  return oneAtATime(`quorvel-cloud envelope ${envelopeId}`, async () => {
    if (!(await envelopes()).some((one) => one.envelopeId === envelopeId)) return null;
    const client = await clientOf(docuSignAccount(envelope.account));
    const { status } = await client.status(envelopeId);
    if (status === "completed") {
      await addSignedCopy(envelope, client);
      await dropEnvelope(envelope);
      return null;
    }
    const refreshed = { ...envelope, status };
    await changeEnvelopes((kept) => kept.map((one) => (one.envelopeId === envelopeId ? refreshed : one)));
    return refreshed;
  });
}

async function addSignedCopy({ fileId, envelopeId }: SentEnvelope, client: DocuSignClient): Promise<void> {
  const item = await library().find(fileId);
  if (!item) return;
  const { space, parentId, name } = item;
  const signed = await client.signedPdf(envelopeId);
  await library().upload(space, parentId, `${name.replace(/\.pdf$/i, "")} (signed).pdf`, signed);
  showToast(`Signed copy of ${name} added next to it.`);
}

export async function voidEnvelope(envelope: SentEnvelope, reason: string): Promise<void> {
  const client = await clientOf(docuSignAccount(envelope.account));
  try {
    await client.void(envelope.envelopeId, reason);
  } catch (error) {
    if (!(error instanceof HttpError) || !(await isOver(envelope, client))) throw error;
  }
  await dropEnvelope(envelope);
}

/** DocuSign voids only what signers have. What never went out, was declined or is gone needs no voiding. */
async function isOver({ envelopeId }: SentEnvelope, client: DocuSignClient): Promise<boolean> {
  try {
    const { status } = await client.status(envelopeId);
    return status === "created" || status === "declined" || status === "voided";
  } catch (error) {
    return error instanceof HttpError && error.status === 404;
  }
}

function dropEnvelope({ envelopeId }: SentEnvelope): Promise<void> {
  return changeEnvelopes((kept) => kept.filter((one) => one.envelopeId !== envelopeId));
}

// ---- The account

/** An account that was connected again has another id. */
function docuSignAccount(accountId: string): CloudAccount {
  const connected = hubStore.get().accounts.filter(({ service }) => service === "docusign");
  const account = connected.find(({ id }) => id === accountId) ?? connected[0];
  if (!account) throw new Error("Connect DocuSign first (Accounts).");
  return account;
}

async function clientOf(account: CloudAccount): Promise<DocuSignClient> {
  const { environment } = serviceState("docusign").values;
  return new DocuSignClient(await httpOf(account), environment);
}
