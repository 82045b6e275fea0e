import { shortenName } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToastAfterwards } from "@app/state/app-store/toasts";
import { tellOfComing } from "@app/state/comingDrawing";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { hubStore, navigateHub } from "@app/state/hubStore";
import { hasTab } from "@app/state/viewer-store/viewerStore";
import { wait } from "@quorvel/core/events/wait";
import { askAsInvited } from "../../invitations";
import { neededJoinCode } from "../../namesAndJoinCodes";
import { showFailure, tellFailure } from "../../tellFailure";
import { LiveSessionClient } from "../client/LiveSessionClient";
import { currentLiveClient, liveStore } from "../client/liveStore";
import { SessionServerApi } from "../protocol/SessionServerApi";
import type { SessionDocument } from "../protocol/sessionRecords";

/** The settings over a drawing have no address: those of the home area do. */
export const NEEDS_EMAIL =
  "Add your e-mail address under Home > Settings first; it is how others see you in a session.";

/** The session server as the person of the settings asks it. Fails while they have no address. */
export function sessionServer(address = hubStore.get().settings.sessionServer): SessionServerApi {
  const { email, name } = hubStore.get().profile;
  if (!email) throw new Error(NEEDS_EMAIL);
  return new SessionServerApi(address, { email, name: name || email });
}

/** After this whoever joins isn't kept waiting for the session's first drawing. */
const PATIENCE_MS = 5000;

/**
 * Shows the session beside its first drawing. Whoever has to wait for the owner gets it when they are let in. Where the
 * session has a copy of the drawing in front, `copied` is its name there: the person goes on in that, at the same place.
 */
export async function joinSession(id: string, copied: string | null = null): Promise<void> {
  const view = liveStore.get();
  if (view?.sessionId === id && view.status !== "ended") {
    hubStore.set({ sessionPanel: true });
    navigateHub({ view: "viewer" });
    return;
  }
  const front = frontDrawing();
  try {
    const client = LiveSessionClient.start(sessionServer(), id);
    hubStore.set({ sessionPanel: true });
    navigateHub({ view: "viewer" });
    tellOfJoining(client);
    const told = firstDocument(client, copied);
    const first = await Promise.race([told, wait(PATIENCE_MS)]);
    const isCopy = first?.name === copied && frontDrawing() === front;
    if (first && front && isCopy) await goOnInCopy(client, front, first);
    else if (first) await client.openDocument(first.id);
    else tellFailure(openLate(client, told));
  } catch (error) {
    showFailure(error);
  }
}

async function goOnInCopy(client: LiveSessionClient, own: Drawing, { id, name }: SessionDocument): Promise<void> {
  const view = engineFor(own).engineHandles()?.viewer.view;
  await client.openDocument(id, { page: appStore.get().page, view });
  if (!hasTab(own) || liveStore.get()?.docId !== id) return;
  const state = isUnsaved(own) ? ", with its unsaved changes" : "";
  showToastAfterwards(`Go on here: this ${shortenName(name)} is the session's. Your own stays in its tab${state}.`);
}

/** Until the session answers. After that its drawing is told of, or that the owner has to let the person in. */
function tellOfJoining(client: LiveSessionClient): void {
  const end = tellOfComing({ title: "Joining the session", giveUp: () => client.leave(false) });
  const look = () => {
    const view = liveStore.get();
    const isAsking = view?.status === "connecting" || view?.status === "offline";
    if (currentLiveClient() === client && isAsking && !view.snapshot) return;
    off();
    setTimeout(end); // what comes is told of by then, and takes its place
  };
  const off = liveStore.subscribe(look);
}

/** By then the person may have another drawing in front: that stays. */
async function openLate(client: LiveSessionClient, told: Promise<SessionDocument | null>): Promise<void> {
  const first = await told;
  if (first && !frontDrawing()) await client.openDocument(first.id);
}

/** The drawing of that name, or the first, once the server tells what is in the session. Null when there is no drawing, or the person is no longer in it. */
function firstDocument(client: LiveSessionClient, name: string | null): Promise<SessionDocument | null> {
  return new Promise((resolve) => {
    const look = () => {
      const view = liveStore.get();
      const isHere = currentLiveClient() === client && view?.status !== "ended";
      if (isHere && !view?.snapshot) return;
      off();
      const documents = (isHere && view?.snapshot?.documents) || [];
      resolve(documents.find((document) => document.name === name) ?? documents[0] ?? null);
    };
    const off = liveStore.subscribe(look);
    look();
  });
}

/** Takes a code or a link that ends with one. Fails with a sentence when no session can be joined by it. */
export async function joinByCode(text: string): Promise<void> {
  const code = neededJoinCode(text);
  const { id, name, state } = await askAsInvited((server) => sessionServer(server).byCode(code));
  if (state === "finished") {
    throw new Error(`${shortenName(name)} has finished. Ask its owner for the report.`);
  }
  await joinSession(id);
}
