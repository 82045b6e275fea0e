import { hubStore, navigateHub } from "@app/adapter/models/hubStore";
import type { HubState } from "@app/model/hub/hubState";
import { shortenName } from "@app/model/wording";
import { frontDrawing } from "@app/state/drawing";
import { neededJoinCode } from "../../namesAndJoinCodes";
import { showFailure, tellFailure } from "../../tellFailure";
import { currentLiveClient, LiveSessionClient, liveStore } from "../client";
import { SessionServerApi } from "../protocol";

/** The session server as the person of the settings asks it. Fails while they have no address. */
export function sessionServer({ profile, settings }: HubState = hubStore.get()): SessionServerApi {
  const { email, name } = profile;
  if (!email) {
    throw new Error("Add your e-mail address in Settings first; it is how others see you in a session.");
  }
  return new SessionServerApi(settings.sessionServer, { email, name: name || email });
}

const FIRST_NEWS = { tries: 50, pause: 100 } as const;

/** Shows the session beside its first drawing. Whoever has to wait for the owner gets it when they are let in. */
export async function joinSession(id: string): Promise<void> {
  const view = liveStore.get();
  if (view?.sessionId === id && view.status !== "ended") {
    hubStore.set({ sessionPanel: true });
    navigateHub({ view: "viewer" });
    return;
  }
  try {
    const client = LiveSessionClient.start(sessionServer(), id);
    hubStore.set({ sessionPanel: true });
    navigateHub({ view: "viewer" });
    const isHere = () => liveStore.get()?.sessionId === id;
    for (let tries = 0; tries < FIRST_NEWS.tries && isHere() && !liveStore.get()?.snapshot; tries++) {
      await new Promise((resolve) => setTimeout(resolve, FIRST_NEWS.pause));
    }
    const first = isHere() ? liveStore.get()?.snapshot?.documents[0] : null;
    if (first) await client.openDocument(first.id);
    else if (isHere()) openWhenLetIn(client);
  } catch (error) {
    showFailure(error);
  }
}

/** By then the person may have another drawing in front: that stays. */
function openWhenLetIn(client: LiveSessionClient): void {
  const off = liveStore.subscribe(() => {
    const view = liveStore.get();
    const isHere = currentLiveClient() === client && view?.status !== "ended";
    if (isHere && !view?.snapshot) return;
    off();
    const first = isHere && !frontDrawing() ? view?.snapshot?.documents[0] : null;
    if (first) tellFailure(client.openDocument(first.id));
  });
}

/** Takes a code or a link that ends with one. Fails with a sentence when no session can be joined by it. */
export async function joinByCode(text: string): Promise<void> {
  const { id, name, state } = await sessionServer().byCode(neededJoinCode(text));
  if (state === "finished") {
    throw new Error(`${shortenName(name)} has finished. Ask its owner for the report.`);
  }
  await joinSession(id);
}
