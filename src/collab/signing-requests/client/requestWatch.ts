/*
 * Keeps a sender's list of requests current and reports those that turn completed. Lists that are
 * handed in, asked for or heard over the socket all pass through one step, which sets the store,
 * opens or closes the socket and compares the old statuses with the new. One timer covers the time
 * without an open socket: it fetches the list, and taking that list tries the socket again. The
 * page shares a single watch, whose news leads to a toast and, if the drawing in front is the one
 * signed and has no unsaved work, to the signed copy taking its place.
 */
import { openBytes } from "@app/drawings/opening/openBytes";
import { closeToMakeRoom } from "@app/drawings/tabs/drawingTabs";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { currentSignIn, onSignOut, socketAddress } from "../../server-sign-in/signIns";
import { liveStore } from "../../session/client/liveStore";
import { readRequest, readRequests, type SentRequest } from "./requestRecords";
import { type Sender, senderKeyOf } from "./senderKeys";
import { fetchSignedCopy, listRequests } from "./signingRequests";

/** In milliseconds. */
const SOON = 3000;
/**
 * The wait after a failed question or a lost socket; the shorter one is for the first question and
 * for places without WebSocket.
 */
const LATER = 30_000;

const isOut = ({ status }: SentRequest) => status === "out";

/**
 * Follows what became of the requests that somebody sent: over a socket while the session server keeps one open, else by
 * asking now and then. It rests when no request waits for a signer.
 */
export class RequestWatch {
  readonly store = new Store<{ readonly requests: readonly SentRequest[] }>({ requests: [] });
  #sender: Sender | null = null;
  #socket: WebSocket | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #unfollowSignIn = () => {};

  constructor(private readonly onCompleted: (sender: Sender, request: SentRequest) => void) {}

  /** The same sender's list gets the requests that it doesn't hold yet; another one's takes its place. */
  watch(sender: Sender, requests: readonly SentRequest[] = []): void {
    if (this.#isOf(sender)) {
      const held = this.store.get().requests;
      // A request that is already held keeps its status here, even if the one passed in differs;
      // update and replace are what change it.
      const added = requests.filter(({ id }) => !held.some((request) => request.id === id));
      if (added.length > 0) this.#take([...added, ...held]);
      return;
    }
    this.stop();
    this.#sender = sender;
    this.#unfollowSignIn = onSignOut(sender.server, () => this.stop());
    if (requests.length > 0) this.#take(requests);
    // A socket opened just above is still connecting, so the timer is set as well. If the socket
    // opens within 3 seconds, onopen clears the timer and nothing is asked.
    if (!this.#isLive()) this.#askIn(SOON);
  }

  /** Takes what the server has just told of this sender's requests. */
  replace(sender: Sender, requests: readonly SentRequest[]): void {
    this.watch(sender);
    // Has to come before the list is taken, as that step may set a timer of its own.
    clearTimeout(this.#timer);
    this.#take(requests);
  }

  /** What another sender's request has become by now is no news here. */
  update(sender: Sender, request: SentRequest): void {
    if (!this.#isOf(sender)) return;
    const { requests } = this.store.get();
    const place = requests.findIndex(({ id }) => id === request.id);
    this.#take(place < 0 ? [request, ...requests] : requests.with(place, request));
  }

  stop(): void {
    this.#unfollowSignIn();
    clearTimeout(this.#timer);
    this.#closeSocket();
    // An answer still on its way then finds another sender than it began with, and #ask drops it.
    this.#sender = null;
    this.store.set({ requests: [] });
  }

  #isOf({ server, email }: Sender): boolean {
    return this.#sender?.server === server && this.#sender.email === email;
  }

  #take(requests: readonly SentRequest[]): void {
    // Read before the store changes, because news is a change of status: "out" to "completed"
    // calls onCompleted, while a request first seen as completed, or completed in both lists,
    // doesn't.
    const before = this.store.get().requests;
    this.store.set({ requests });
    if (requests.some(isOut)) this.#openSocket();
    else this.#closeSocket();
    for (const request of requests) {
      const known = before.find(({ id }) => id === request.id);
      const isNews = known && known.status !== "completed" && request.status === "completed";
      if (isNews && this.#sender) this.onCompleted(this.#sender, request);
    }
  }

  #isLive(): boolean {
    return this.#socket !== null && this.#socket.readyState === WebSocket.OPEN;
  }

  /**
   * A new wait replaces the old one, so at most one timer runs. A truthy __signreqNoPoll on the
   * global object leaves it cleared.
   */
  #askIn(milliseconds: number): void {
    clearTimeout(this.#timer);
    const isOff = (globalThis as { readonly __signreqNoPoll?: unknown }).__signreqNoPoll;
    if (!isOff) this.#timer = setTimeout(() => void this.#ask(), milliseconds);
  }

  async #ask(): Promise<void> {
    const sender = this.#sender;
    if (!sender) return;
    let requests: readonly SentRequest[];
    try {
      requests = await listRequests(sender);
    } catch {
      // A failure leaves the list as it was and is tried again, even when no request is known to
      // be out.
      if (this.#sender === sender && !this.#isLive()) this.#askIn(LATER);
      return;
    }
    if (this.#sender !== sender) return;
    this.#take(requests);
    // Without WebSocket, #take has already set the 3 second timer by way of #openSocket; 30
    // seconds set here would replace it.
    if (requests.some(isOut) && !this.#isLive() && typeof WebSocket === "function") this.#askIn(LATER);
  }

  /**
   * Does nothing while a socket is held, connecting or open, so #take can call it with each list.
   */
  #openSocket(): void {
    if (this.#socket || !this.#sender) return;
    if (typeof WebSocket !== "function") {
      this.#askIn(SOON);
      return;
    }
    const { server, email } = this.#sender;
    const isSignedIn = currentSignIn(server) !== null;
    const address = socketAddress(server, "/ws/sign");
    let socket: WebSocket;
    try {
      socket = new WebSocket(isSignedIn ? address : `${address}?user=${encodeURIComponent(email)}`);
    } catch {
      this.#askIn(LATER); // an address that no socket can have
      return;
    }
    this.#socket = socket;
    socket.onopen = () => {
      clearTimeout(this.#timer);
      // A browser can't add headers of its own to a socket's handshake, so the key follows as the
      // first message.
      const key = isSignedIn ? null : senderKeyOf({ server, email });
      if (key) socket.send(JSON.stringify({ t: "key", key }));
    };
    socket.onmessage = ({ data }) => this.#hear(typeof data === "string" ? parseJson(data) : null);
    socket.onclose = () => {
      this.#socket = null;
      // The list fetched then goes through #take, which opens a new socket if a request is still
      // out.
      if (this.store.get().requests.some(isOut)) this.#askIn(LATER);
    };
  }

  #hear(message: unknown): void {
    if (!isPlainObject(message)) return;
    if (message.t === "sign-requests" && Array.isArray(message.list)) this.#take(readRequests(message.list));
    const request = message.t === "sign-request" ? readRequest(message.request) : null;
    if (request && this.#sender) this.update(this.#sender, request);
  }

  #closeSocket(): void {
    const socket = this.#socket;
    this.#socket = null;
    if (!socket) return;
    // The handlers go first: a late onclose would set #socket to null, though it may hold a newer
    // socket by then, and could start the timer again.
    socket.onopen = null;
    socket.onmessage = null;
    socket.onclose = null;
    socket.close();
  }
}

/** That of the person at this page. */
export const requestWatch = new RequestWatch((sender, request) => void tellCompleted(sender, request));

export function useSentRequests(): readonly SentRequest[] {
  return useStore(requestWatch.store, ({ requests }) => requests);
}

/** Tells that everyone has signed, and shows the signed copy in place of the drawing, unless that would lose work. */
async function tellCompleted(sender: Sender, { id, title }: SentRequest): Promise<void> {
  const news = `Everyone has signed ${title}.`;
  const drawing = frontDrawing();
  if (!drawing || drawing.name !== title || appStore.get().doc.phase !== "ready") return showToast(news);
  if (isUnsaved(drawing)) {
    return showToast(`${news} Save your markups, then open the signed copy from Signatures.`);
  }
  // Colleagues are at work on it.
  if (liveStore.get()?.docId) return showToast(`${news} Open the signed copy from Signatures.`);
  const copy = await fetchSignedCopy(sender, id).catch(() => null);
  // The person may have gone on while it came.
  const isUntouched = frontDrawing() === drawing && !isUnsaved(drawing);
  const isShown = copy !== null && isUntouched && (await openBytes(copy, title)) !== null;
  // Opening takes time too; a drawing marked up meanwhile stays open beside the copy.
  if (isShown && !isUnsaved(drawing)) await closeToMakeRoom(drawing.id);
  showToast(isShown ? `${news} The signed copy is open.` : `${news} Open the signed copy from Signatures.`);
}
