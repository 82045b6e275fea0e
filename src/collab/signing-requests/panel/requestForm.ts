import type { Drawing } from "@app/state/drawing/drawing";
import { hubStore, useHubStore } from "@app/state/hubStore";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { currentSignIn, useSignIn } from "../../server-sign-in/signIns";
import type { ListedSigner, RejectedRow } from "../client/recipients";
import type { Sender } from "../client/senderKeys";
import type { SignaturePlace } from "../client/signingRequests";

export const MAX_SIGNERS = 10;
export const MAX_REQUESTS = 25;

/** A box on the sheet. It stays on its page when pages move. */
export interface DrawnField {
  readonly drawingId: Drawing["id"];
  readonly pageId: string;
  readonly rect: Rect;
}

export interface SignerRow extends ListedSigner {
  readonly id: number;
  readonly role: string;
  readonly field: DrawnField | null;
}

/** A drawing as it was when it was put into the list, without its hidden markups. */
export interface DrawingCopy {
  readonly drawingId: Drawing["id"];
  readonly name: string;
  readonly pageIds: readonly string[];
  readonly bytes: Uint8Array;
  /** How many hidden markups are not in it. */
  readonly left: number;
  /** How many layers of the PDF come along unseen. */
  readonly hiddenLayers: number;
}

export interface FileRow {
  readonly id: number;
  readonly name: string;
  readonly source: File | DrawingCopy;
  /** Of its first signer; null for the bottom right of the last sheet. */
  readonly place: SignaturePlace | null;
  /** The signers who got a copy of their own already, when others didn't. */
  readonly sentTo?: ReadonlySet<SignerRow["id"]>;
}

/** Whose box is being drawn on the sheet: that of a signer, or the place of a drawing in the list. */
export interface DrawnFor {
  readonly kind: "signer" | "file";
  readonly id: number;
}

export interface FormQuestion {
  readonly text: string;
  readonly action: string;
  readonly answer: (isWanted: boolean) => void;
}

export interface SendResult {
  readonly text: string;
  readonly isSent: boolean;
}

/** What is being put together. It stays when the panel is closed. */
interface RequestForm {
  /** Null until the person typed one: then it is that of their profile. */
  readonly email: string | null;
  readonly signers: readonly SignerRow[];
  readonly isBulk: boolean;
  /** Each person gets a copy of their own. */
  readonly isOneEach: boolean;
  readonly files: readonly FileRow[];
  readonly drawnFor: DrawnFor | null;
  /** What became of the last table of people. */
  readonly imported: string;
  readonly rejected: readonly RejectedRow[];
  readonly question: FormQuestion | null;
  readonly progress: { readonly done: number; readonly total: number } | null;
  readonly results: readonly SendResult[];
  readonly error: string | null;
}

let lastId = 0;
export const newRowId = () => ++lastId;

export const emptySigner = (): SignerRow => ({ id: newRowId(), name: "", email: "", role: "", field: null });

export const requestForm = new Store<RequestForm>({
  email: null,
  signers: [emptySigner()],
  ...{ isBulk: false, isOneEach: false, files: [], drawnFor: null },
  ...{ imported: "", rejected: [], question: null, progress: null, results: [], error: null },
});

export function useRequestForm<Value>(selector: (form: RequestForm) => Value): Value {
  return useStore(requestForm, selector);
}

export function changeSigner(id: number, change: Partial<SignerRow>): void {
  requestForm.set(({ signers }) => ({
    signers: signers.map((signer) => (signer.id === id ? { ...signer, ...change } : signer)),
  }));
}

export function changeFile(id: number, change: Partial<FileRow>): void {
  requestForm.set(({ files }) => ({ files: files.map((file) => (file.id === id ? { ...file, ...change } : file)) }));
}

/** Whoever is signed in sends from their account, whatever was typed. */
export function currentSender(): Sender {
  const { settings, profile } = hubStore.get();
  const server = settings.sessionServer;
  return { server, email: (currentSignIn(server)?.email ?? requestForm.get().email ?? profile.email).trim() };
}

export function useSender(): Sender {
  const { settings } = useHubStore((hub) => hub);
  useSignIn(settings.sessionServer);
  useRequestForm(({ email }) => email);
  return currentSender();
}

/** Where a field is in the drawing as it is now; null when that isn't in front, or the page has gone. */
export function pageOfField(
  field: DrawnField | null,
  drawing: Pick<Drawing, "id" | "pageIds"> | null,
): PageIndex | null {
  const page = field && drawing && field.drawingId === drawing.id ? drawing.pageIds.indexOf(field.pageId) : -1;
  return page < 0 ? null : page;
}

/** Asks in the panel. */
export function askInForm(text: string, action: string): Promise<boolean> {
  requestForm.get().question?.answer(false);
  return new Promise((resolve) => {
    const answer = (isWanted: boolean) => {
      requestForm.set({ question: null });
      resolve(isWanted);
    };
    requestForm.set({ question: { text, action, answer } });
  });
}

/** What went wrong, in its own words where it has any. */
export function reasonOf(error: unknown, otherwise = "That could not be done"): string {
  return (error instanceof Error && error.message) || otherwise;
}
