/*
 * Sends signing requests from what the form store holds, either one for the open drawing or a
 * planned series for the files in the list. It also adds to that list and carries the first
 * drawing's place over to the others. These actions share one guard, which lets a single one run
 * at a time and puts a thrown error into the panel. Sender and signers are checked before anything
 * goes out; then the bytes are read, the boxes are placed on the sheets, and what each sending
 * returns is passed to requestWatch.
 */
import { hiddenLeftOutText } from "@app/drawings/exporting/hiddenMarkups";
import { notInCopyText } from "@app/drawings/exporting/pdfCopies";
import { namesText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { isEmailAddress } from "../../namesAndJoinCodes";
import { recipientProblem, signersOf } from "../client/recipients";
import { requestWatch } from "../client/requestWatch";
import type { Sender } from "../client/senderKeys";
import { carryPlace, layOutPlaces } from "../client/signaturePlaces";
import { type SignerToAsk, sendRequest } from "../client/signingRequests";
import { bytesOfFile, copyOfFront, copySheets } from "./drawingCopies";
import {
  changeFile,
  currentSender,
  type FileRow,
  MAX_REQUESTS,
  newRowId,
  pageOfField,
  reasonOf,
  requestForm,
  type SendResult,
  type SignerRow,
} from "./requestForm";

/** Runs one thing at a time that sends or reads drawings, and shows in the panel why it failed. */
async function working(work: () => Promise<void>, otherwise: string): Promise<void> {
  // The progress value doubles as the lock. Nothing is awaited between this check and the next
  // line, so two quick clicks can't both get through. The second call returns quietly and leaves
  // the results of the first alone.
  if (requestForm.get().progress) return;
  requestForm.set({ progress: { done: 0, total: 0 }, error: null, results: [] });
  try {
    await work();
  } catch (error) {
    requestForm.set({ error: reasonOf(error, otherwise) });
  } finally {
    // Has to happen after a failure as well, or the lock would stay and no later action could
    // start.
    requestForm.set({ progress: null });
  }
}

/**
 * Goes through all signers before the first request is sent, so a bad address far down the list
 * can't leave a series half done. The error names the first signer with a problem, by e-mail
 * address when the name is empty.
 */
function checkedSender(signers: readonly SignerRow[]): Sender {
  const sender = currentSender();
  if (!isEmailAddress(sender.email)) throw new Error("Your e-mail address does not look right.");
  const wrong = signers.map((signer) => ({ signer, problem: recipientProblem(signer) })).find((one) => one.problem);
  if (wrong) throw new Error(`${wrong.signer.name || wrong.signer.email}: ${wrong.problem}`);
  return sender;
}

/**
 * A blank role or a missing order adds no key at all, because spreading an empty string or false
 * contributes nothing. An order of 0 is kept, as the test is against undefined.
 */
function asked({ name, email, role, order }: SignerRow, place: SignerToAsk["place"]): SignerToAsk {
  return {
    ...{ name: name.trim(), email: email.trim(), place },
    ...(role.trim() && { role: role.trim() }),
    ...(order !== undefined && { order }),
  };
}

/** Sends the drawing in front to everyone in the list, each with the field that was drawn for them. */
export function sendOpenDrawing(): Promise<void> {
  return working(async () => {
    const { signers } = requestForm.get();
    const sender = checkedSender(signers);
    const copy = await copyOfFront();
    if (!copy) return;
    const { name: title, bytes: pdf, left, hiddenLayers } = copy;
    const people = signers.map((signer) => {
      // Looks the page up in the ids stored with the copy, not in the live drawing, so that the
      // page number fits the bytes being sent. A field on another drawing or on a deleted page
      // gives null, and the error comes before anything is sent.
      const page = pageOfField(signer.field, { id: copy.drawingId, pageIds: copy.pageIds });
      if (page === null || !signer.field) throw new Error(`Draw ${signer.name}'s field`);
      return asked(signer, { page, rect: signer.field.rect });
    });
    requestWatch.watch(sender);
    requestWatch.update(sender, await sendRequest(sender, { title, pdf, signers: people }));
    // The same people can be asked for another drawing, but not for this one by a second click.
    const sent = new Set(signers.map(({ id }) => id));
    // Works on the signers as they are now: someone added while the request was under way keeps
    // their field.
    requestForm.set((form) => ({
      signers: form.signers.map((signer) => (sent.has(signer.id) ? { ...signer, field: null } : signer)),
    }));
    const names = namesText(people.map(({ name }) => name));
    const notes = [
      ...(left > 0 ? [hiddenLeftOutText(left).replace(/\.$/, " of the copy.")] : []),
      ...(hiddenLayers > 0 ? [notInCopyText(0, hiddenLayers)] : []),
    ];
    showToast(`Sent to ${names}${notes.length > 0 ? `. ${notes.join(" ")}` : ""}`);
  }, "The request could not be sent");
}

interface PlannedRequest {
  readonly file: FileRow;
  /** Empty when nobody is to sign that drawing. */
  readonly signers: readonly SignerRow[];
}

/** Sends all drawings of the list. One that fails doesn't stop the others, and stays in the list. */
export function sendSeveral(): Promise<void> {
  return working(async () => {
    const { files, signers, isOneEach } = requestForm.get();
    if (files.length === 0) throw new Error("Choose at least one file");
    if (signers.length === 0) throw new Error("Add at least one signer");
    // Leaves out groups in which everyone has a copy already. With groups [1], [2], [3] and a
    // sentTo of 1 and 2, only [3] is planned. A file that nobody is to sign stays in as an empty
    // entry, so that it is reported as not sent instead of vanishing silently.
    const plan = files.flatMap((file): PlannedRequest[] => {
      const groups = signersOf(file.name, signers, isOneEach);
      if (groups.length === 0) return [{ file, signers: [] }];
      const left = groups.filter((group) => !group.every(({ id }) => file.sentTo?.has(id)));
      return left.map((group) => ({ file, signers: group }));
    });
    if (plan.length > MAX_REQUESTS) throw new Error(tooManyText(files.length, signers.length, plan.length, isOneEach));
    const sender = checkedSender(signers);
    requestWatch.watch(sender);

    const results: SendResult[] = [];
    const failed = new Set<FileRow>();
    // Copies of the sets, so that adding to them during the run doesn't change rows that are still
    // in the store.
    const sentTo = new Map(files.map((file) => [file, new Set(file.sentTo)]));
    let opened: OpenedFile | null = null;
    requestForm.set({ progress: { done: 0, total: plan.length } });
    for (const planned of plan) {
      const { file, signers: people } = planned;
      const name = isOneEach && people[0] ? `${file.name} (${people[0].name})` : file.name;
      try {
        if (people.length === 0) throw new Error("Nobody is listed to sign this file");
        // The plan goes file by file, so keeping the last opened one is enough to read each good
        // file once, however many people sign it. When opening fails, the earlier file stays here
        // and the next request for the failed one tries again.
        if (opened?.file !== file) opened = await openFile(file);
        await sendPlanned(sender, opened, people);
        // Reached only after the sending succeeded, so a person whose request failed is planned
        // again next time.
        for (const { id } of people) sentTo.get(file)!.add(id);
        results.push({ text: `${name} - sent`, isSent: true });
      } catch (error) {
        failed.add(file);
        results.push({
          text: `${name} - not sent: ${reasonOf(error, "The request could not be sent")}`,
          isSent: false,
        });
      }
      // The store gets a copy of the results, since the array itself goes on growing.
      requestForm.set({ results: [...results], progress: { done: results.length, total: plan.length } });
    }
    // The rows that stay remember who was served, which is what the next plan goes by.
    for (const file of failed) changeFile(file.id, { sentTo: sentTo.get(file) });
    // A file whose groups had all been served before has no entry in the plan, so it cannot fail
    // and leaves the list here, too.
    const sent = new Set(files.filter((file) => !failed.has(file)).map(({ id }) => id));
    requestForm.set((form) => ({ files: form.files.filter(({ id }) => !sent.has(id)) }));
  }, "The requests could not be sent");
}

/**
 * With a copy for each person the numbers multiply: 5 files for 6 people is 30 requests, above the
 * limit of 25.
 */
function tooManyText(files: number, people: number, requests: number, isOneEach: boolean): string {
  if (!isOneEach) return `Up to ${MAX_REQUESTS} files at a time`;
  return `Up to ${MAX_REQUESTS} requests at a time (${files} files for ${people} people is ${requests})`;
}

interface OpenedFile {
  readonly file: FileRow;
  readonly bytes: Uint8Array;
  readonly sheets: readonly PageGeometry[];
}

async function openFile(file: FileRow): Promise<OpenedFile> {
  const bytes = await bytesOfFile(file);
  return { file, bytes, sheets: await copySheets(bytes) };
}

async function sendPlanned(sender: Sender, { file, bytes, sheets }: OpenedFile, people: readonly SignerRow[]) {
  const laidOut = layOutPlaces(sheets, file.place, people.length);
  if (!laidOut.ok) throw new Error(laidOut.reason);
  // One place was asked for per person, so the places line up with the people by index.
  const signers = people.map((signer, index) => asked(signer, laidOut.places[index]!));
  requestWatch.update(sender, await sendRequest(sender, { title: file.name, pdf: bytes, signers }));
}

export function addOpenDrawing(): Promise<void> {
  return working(async () => {
    const copy = await copyOfFront();
    if (!copy) return;
    const row: FileRow = { id: newRowId(), name: copy.name, source: copy, place: null };
    requestForm.set(({ files }) => ({ files: [...files, row] }));
  }, "The open drawing could not be added");
}

/** Gives all other drawings the place of the first one, as large in proportion to their sheets. */
export function copyFirstPlace(): Promise<void> {
  return working(async () => {
    const [first, ...others] = requestForm.get().files;
    // Without a drawn place on the first drawing there is nothing to carry over, and the others
    // keep what they have.
    if (!first?.place) return;
    const { sheets: from } = await openFile(first);
    const failures: string[] = [];
    for (const file of others) {
      try {
        const { sheets: to } = await openFile(file);
        if (to.length === 0) throw new Error("The file has no sheets");
        changeFile(file.id, { place: carryPlace(first.place, from, to) });
      } catch (error) {
        failures.push(`${file.name}: ${reasonOf(error)}`);
      }
    }
    // Thrown only after all files had their turn, so one unreadable file doesn't keep the rest
    // from getting their place. Places already given stay.
    if (failures.length > 0) throw new Error(failures.join(" "));
  }, "That could not be done");
}

/**
 * Reads and parses the whole file on each call, and rejects with the same texts as copySheets. It
 * runs outside the guard, so it can be called while something is being sent.
 */
export async function countSheets(file: FileRow): Promise<number> {
  return (await openFile(file)).sheets.length;
}
