import { type FirstPlace, openBytes } from "@app/drawings/opening/openBytes";
import { newDraftKey } from "@app/drawings/save-state/draftPlaces";
import { refreshSaveTarget } from "@app/drawings/save-state/saveWatch";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { moveReplies } from "@app/markuplist/comments/replyDrafts";
import { shortenName } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { tellOfComing } from "@app/state/comingDrawing";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { hiddenMarkupHooks, liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { setSessionNotice, setSessionPermissions } from "@app/state/engine-access/sessionPermissions";
import { hasTab, viewerStore } from "@app/state/viewer-store/viewerStore";
import { isReaction } from "@quorvel/annotations/model/moves-and-reactions/reactions";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { makeJsonElement } from "@quorvel/core/guardedXml";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import { recordOrigin } from "../../library/store/origins";
import { sameName } from "../../namesAndJoinCodes";
import { onSignOut } from "../../server-sign-in/signIns";
import { ConfirmedCopies } from "../ConfirmedCopies";
import { type DownloadProgress, downloadSessionZip } from "../download/downloadSessionZip";
import { saveSessionReport } from "../download/reports";
import { revitViewports } from "../download/revitViewports";
import { beginVisit, outbox } from "../outbox";
import type { ReportFormat, SessionServerApi } from "../protocol/SessionServerApi";
import type { OwnerMessage, ReadMark, ServerMessage } from "../protocol/sessionMessages";
import type { PermissionId, SessionDocument, SessionMarkup } from "../protocol/sessionRecords";
import { endingText } from "../protocol/sessionTexts";
import { type Claim, isChangeRequest } from "../shared-markups/ChangeRequests";
import { LiveSessionState } from "../shared-markups/LiveSessionState";
import type { RemoteChange } from "../shared-markups/RemoteNews";
import type { KeptChange } from "../shared-markups/unansweredChange";
import { type DeletedMarkup, tellDeletedByOthers } from "./deletedByOthers";
import { markupsOfFile } from "./fileMarkups";
import { GatheredNews } from "./GatheredNews";
import { isKnownAuthor, keepAuthor } from "./knownAuthors";
import { currentLiveClient, liveSavingOf, liveStore, setCurrentLiveClient } from "./liveStore";
import { type AlertedMarkup, alertText } from "./markupAlerts";
import { ReadRevisions } from "./readMarks";
import { SessionConnection } from "./SessionConnection";
import { SharedSheets } from "./SharedSheets";

/** Changes go out once the person rests for so many milliseconds. */
const QUIET_MS = 120;
/** After this everybody who was there before a server stopped is back. */
const RETURNING_MS = 15_000;
/** What is shown of the session follows it after so many milliseconds: a server can tell thousands of changes at once. */
const SHOWING_MS = 50;
/** An owner who has been asked before answers sooner than this, without doing anything. */
const ANSWER_MS = 1500;

const NOT_CONNECTED = "Not connected to the session; try again in a moment.";
const OUTBOX_FULL =
  "Too many changes are waiting offline to keep them all if this tab closes. Keep it open until you are back online.";

interface FetchedDocument {
  readonly bytes: Uint8Array;
  /** Of the Revit views on its sheets. */
  readonly map: unknown;
}

/** Takes part in one live session. A page is in one at most. */
export class LiveSessionClient {
  readonly #state: LiveSessionState;
  readonly #connection: SessionConnection;
  readonly #alerts = new GatheredNews<AlertedMarkup>((markups) => {
    const text = alertText(markups, {
      person: this.nameOf,
      drawing: (docId) => this.#document(docId)?.name,
      docInFront: () => this.#inFront?.docId ?? null,
    });
    showToast(text);
  });
  readonly #deletions = new GatheredNews<DeletedMarkup>((deleted) =>
    tellDeletedByOthers(deleted, this.#state, {
      person: this.nameOf,
      openDrawing: (docId) => this.#sheetsOf(docId)?.drawing,
    }),
  );
  readonly #reads = new ReadRevisions();
  /** The session's documents that are open here, or were. */
  readonly #sheets = new Map<Drawing, SharedSheets>();
  /** Of the views on the sheets of drawings that don't have them yet. */
  readonly #revitMaps = new WeakMap<Drawing, unknown>();
  readonly #endVisit: () => void;
  /** Whose changes these are, also when somebody else has signed in by the time they are kept. */
  readonly #person: string;
  readonly #copies: ConfirmedCopies;
  #isStopped = false;
  /** Of the drawings that are on their way. */
  #fetching = new AbortController();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #publishing: ReturnType<typeof setTimeout> | undefined;
  #asking: ReturnType<typeof setTimeout> | undefined;
  #telling: ReturnType<typeof setTimeout> | undefined;
  readonly #toldClaims = new Set<string>();
  #presence: string | null = null;
  #offs: readonly (() => void)[] = [];

  /** Joins a session. The one that the person was in is left without a word. */
  static start(server: SessionServerApi, sessionId: string): LiveSessionClient {
    currentLiveClient()?.leave(false);
    const client = new LiveSessionClient(server, sessionId);
    setCurrentLiveClient(client);
    const nobody = { endedReason: null, snapshot: null, you: null, docId: null };
    const nothing = { pending: 0, unshared: 0, asking: 0, unread: [], unreadByDoc: {} };
    liveStore.set({ sessionId, status: "connecting", ...nobody, ...nothing });
    client.#watch();
    client.#connection.start();
    return client;
  }

  private constructor(
    readonly server: SessionServerApi,
    readonly sessionId: string,
  ) {
    this.#person = server.personId;
    this.#copies = new ConfirmedCopies(sessionId, this.#person);
    this.#state = new LiveSessionState({
      send: (message) => void this.#connection.send(message),
      keep: (change) => void this.#keep(change),
      settled: (rid) =>
        void outbox()
          .done(rid)
          .catch(() => {}), // the session goes on without
      author: () => appStore.get().author,
      isAuthor: (claim) => isKnownAuthor(sessionId, claim),
      inFile: (docId, id) => this.#sheetsOf(docId)?.inFile(id),
      confirmed: (markups) => this.#copies.note(markups),
      apply: (change) => this.#apply(change),
      notice: (text, kind) => showToast(text, kind === "conflict" ? "error" : "info"),
      changed: this.#publishSoon,
      deleted: (markups, by) => this.#deletions.add(markups.map((markup) => ({ markup, by }))),
      ended: (reason) => this.#end(reason),
    });
    this.#endVisit = beginVisit(this.#state.changes.visit);
    this.#connection = new SessionConnection(server.server, {
      opened: () => {
        this.#state.beginConnection();
        const { email, name } = server.person;
        this.#connection.send({ t: "hello", v: 1, session: sessionId, email, name });
      },
      prepare: (messages) => this.#prepare(messages),
      heard: (messages) => this.#hear(messages),
      lost: () => liveStore.patch({ status: "offline", pending: this.#state.changes.pending }),
    });
  }

  // ---- Who may do what

  /** An attendee's id. */
  me(): string {
    return this.#state.you?.id ?? this.#person;
  }

  canDo(id: PermissionId): boolean {
    return this.#state.hasPermission(id);
  }

  canAdmin(): boolean {
    return this.canDo("fullControl");
  }

  /** Anybody can take a name that somebody else has: then the address tells who it is. */
  readonly nameOf = (id: string): string => {
    const attendees = this.#state.session?.attendees ?? [];
    const name = attendees.find((attendee) => attendee.id === id)?.name;
    if (!name) return id;
    const isShared = attendees.some((other) => other.id !== id && sameName(other.name, name));
    return isShared ? `${name} (${id})` : name;
  };

  // ---- What the owner can do

  admit(email: string, allow: boolean): void {
    this.#say({ t: "admit", email, allow });
  }

  remove(email: string): void {
    const name = shortenName(this.nameOf(email));
    this.#say({ t: "remove", email });
    for (const claim of this.claims) if (claim.person === email) this.#state.answerClaim(claim, false);
    const drawn = (this.#state.session?.documents ?? []).flatMap(({ id: docId }) => {
      const ids = this.#state.liveMarkups(docId).flatMap(({ id, owner }) => (owner === email ? id : []));
      return ids.length > 0 ? [{ docId, ids }] : [];
    });
    if (drawn.length === 0) return;
    showToast(`${name} was removed. What they drew stays.`, "info", {
      label: "Delete it",
      run: () => {
        for (const { docId, ids } of drawn) {
          const sheets = this.#inFront;
          if (sheets?.docId === docId)
            sheets.drawing.store.remove(ids); // as one step that can be undone
          else this.#state.delete(docId, ids);
        }
      },
    });
  }

  /** Who asks the owner to let them change what stands under an author's name since before the session. */
  get claims(): readonly Claim[] {
    return this.#state.claims;
  }

  answerClaim(claim: Claim, isAuthor: boolean): void {
    this.#send(); // what the owner has just done to the same markups comes first
    if (isAuthor) keepAuthor(this.sessionId, claim);
    this.#state.answerClaim(claim, isAuthor);
  }

  /** With the person's address: a name is whatever they typed. */
  claimText({ person, author }: Claim): string {
    const name = this.#state.session?.attendees.find(({ id }) => id === person)?.name ?? "";
    const asks = `${shortenName(name)} (${person}) asks to change markups by "${shortenName(author)}"`;
    // The server can't tell what its owner has drawn since from what came with the drawing.
    return author === appStore.get().author ? `${asks}, yours among them.` : `${asks} that came with the drawing.`;
  }

  #tellOfClaims(): void {
    for (const claim of this.claims) {
      const key = JSON.stringify([claim.person, claim.author]);
      if (this.#toldClaims.has(key)) continue;
      this.#toldClaims.add(key);
      showToast(this.claimText(claim), "info", { label: "Allow", run: () => this.answerClaim(claim, true) });
    }
  }

  /** The person sees a change that waits for the owner, and would take it for shared. */
  #tellOfAsking(): void {
    if (this.#state.asking === 0) {
      clearTimeout(this.#telling);
      this.#telling = undefined;
      return;
    }
    this.#telling ??= setTimeout(() => {
      const { attendees = [], info } = this.#state.session ?? {};
      const isHere = attendees.some(({ id, online }) => id === info?.owner && online);
      const then = isHere ? "lets you change what came with the drawing" : "is back";
      showToast(`Others see your change once the session's owner ${then}.`);
    }, ANSWER_MS);
  }

  invite(emails: readonly string[]): void {
    this.#say({ t: "invite", emails });
  }

  setPermissions(email: string, permissions: readonly PermissionId[]): void {
    this.#say({ t: "permissions", email, permissions });
  }

  rename(name: string): void {
    this.#say({ t: "rename", name });
  }

  setRestricted(restricted: boolean): void {
    this.#say({ t: "restricted", restricted });
  }

  removeDocument(docId: string): void {
    this.#say({ t: "remove-document", docId });
  }

  finish(): void {
    this.#say({ t: "finish" });
  }

  #say(message: OwnerMessage): void {
    if (!this.#connection.send(message)) showToast(NOT_CONNECTED, "error");
  }

  async addDocument(name: string, bytes: Uint8Array): Promise<void> {
    await this.server.addDocument(this.sessionId, name, bytes);
  }

  /** See `offer` of the state. Once the drawing is open here, it does so by itself. */
  async #offerMarkupsOf({ id }: SessionDocument): Promise<void> {
    if (this.#state.session?.info.owner !== this.me()) return;
    try {
      const markups = await markupsOfFile(await this.server.document(this.sessionId, id));
      if (!this.#isEnded) this.#state.offer(id, markups);
    } catch (error) {
      console.warn("The markups of a new drawing could not be shared yet:", error);
    }
  }

  // ---- Drawings of the session

  #document(docId: string): SessionDocument | undefined {
    return this.#state.session?.documents.find(({ id }) => id === docId);
  }

  #sheetsOf(docId: string): SharedSheets | undefined {
    return [...this.#sheets.values()].find((sheets) => sheets.docId === docId);
  }

  get #inFront(): SharedSheets | null {
    const drawing = frontDrawing();
    return (drawing && this.#sheets.get(drawing)) ?? null;
  }

  /** Shows a drawing of the session, in the tab that has it already or in a new one. Fails with a sentence. */
  async openDocument(docId: string, place?: FirstPlace): Promise<void> {
    const document = this.#document(docId);
    if (!document) throw new Error("That document is no longer in the session.");
    if (await this.#showTabOf(docId)) return;
    const { signal } = this.#fetching;
    const endTelling = tellOfComing({
      title: `${shortenName(document.name)} is coming`,
      source: this.#sourceOf(),
      giveUp: () => this.#stopFetching(),
    });
    signal.addEventListener("abort", endTelling);
    try {
      const fetched = await this.#fetch(document, signal);
      // Whoever waits for a slow server may have asked twice.
      if (fetched && !this.#isStopped && !(await this.#showTabOf(docId))) await this.#show(document, fetched, place);
    } finally {
      endTelling();
    }
  }

  /** Null when the person didn't want to wait for it any longer. */
  async #fetch({ id, revit }: SessionDocument, signal: AbortSignal): Promise<FetchedDocument | null> {
    const { server, sessionId } = this;
    try {
      const [bytes, map] = await Promise.all([
        server.document(sessionId, id, signal),
        revit ? server.revitMap(sessionId, id) : null,
      ]);
      return signal.aborted ? null : { bytes, map };
    } catch (error) {
      if (signal.aborted) return null;
      throw error;
    }
  }

  async #show({ id, name }: SessionDocument, { bytes, map }: FetchedDocument, place?: FirstPlace): Promise<void> {
    const drawing = await openBytes(bytes, name, { hasDrafts: false, ...place });
    if (!drawing || this.#isStopped) return;
    const sheets = new SharedSheets(id, drawing, this.#state, this.#sendSoon);
    this.#sheets.set(drawing, sheets);
    recordOrigin(drawing, { kind: "session", id, name });
    this.#permit();
    await sheets.join();
    if (this.#isStopped) return;
    if (map) this.#revitMaps.set(drawing, map);
    this.#follow();
  }

  /** They hold the scales that people measure with: a drawing that is left at once gets them when it comes back. */
  async #addRevitViews(drawing: Drawing): Promise<void> {
    const map = this.#revitMaps.get(drawing);
    this.#revitMaps.delete(drawing);
    if (map) await addRevitViews(map, drawing);
    if (map && frontDrawing() !== drawing) this.#revitMaps.set(drawing, map);
  }

  #sourceOf(): string | undefined {
    const { session } = this.#state;
    if (!session) return undefined;
    const { name, owner } = session.info;
    const whose = owner === this.me() ? "your" : `${shortenName(this.nameOf(owner))}'s`;
    return `From ${whose} session "${shortenName(name)}"`;
  }

  #stopFetching(): void {
    this.#fetching.abort();
    this.#fetching = new AbortController();
  }

  /** False when no tab has the document. */
  async #showTabOf(docId: string): Promise<boolean> {
    const tab = viewerStore.get().tabs.tabs.find(({ drawing }) => this.#sheets.get(drawing)?.docId === docId);
    if (tab) await activate(tab.id);
    return tab !== undefined;
  }

  /** What is in front has changed, or its markups are there by now. */
  readonly #follow = (): void => {
    const sheets = this.#inFront;
    const open = new Set(viewerStore.get().tabs.tabs.map(({ drawing }) => drawing));
    for (const [drawing, closed] of this.#sheets) {
      if (open.has(drawing) || closed === sheets) continue;
      closed.release();
      this.#sheets.delete(drawing);
      this.#state.changes.keepForLater(closed.docId, []); // the person was asked about what nobody else has
    }
    const docId = sheets?.docId ?? null;
    if (liveStore.get()?.docId !== docId) liveStore.patch({ docId });
    this.#tellPresence();
    this.#send();
    if (sheets) {
      this.#state.catchUp(sheets.docId);
      void this.#addRevitViews(sheets.drawing);
    }
    this.#refreshUnread();
  };

  #apply(change: RemoteChange): void {
    const sheets = this.#inFront;
    if (sheets?.docId === change.docId) sheets.apply(change, this.nameOf);
  }

  // ---- What the person does

  #watch(): void {
    liveSessionHooks.savingOf = (drawing) => {
      const view = liveStore.get();
      return view && this.#sheets.has(drawing) ? liveSavingOf(view) : null;
    };
    setSessionNotice((text) => showToast(text, "error"));
    let { page, doc, layers } = appStore.get();
    let hidesAll = hiddenMarkupHooks.hideMarkups?.();
    this.#offs = [
      onSignOut(this.server.server, () => this.leave(), this.#person),
      onFrontChange(({ before }) => {
        const left = before && this.#sheets.get(before);
        if (left && this.#isFollowed) left.send(appStore.get().author);
        this.#follow();
      }),
      appStore.subscribe(() => {
        const now = appStore.get();
        const hides = hiddenMarkupHooks.hideMarkups?.();
        const isNews = now.page !== page || now.doc !== doc || now.layers !== layers;
        const isHiding = hides !== hidesAll;
        ({ page, doc, layers } = now);
        hidesAll = hides;
        if (isNews) {
          this.#tellPresence();
          this.#sendSoon(); // pages may have gone or returned, and hidden markups be shown
        }
        if (isHiding || this.#inFront?.isReadyToJoin) this.#send();
      }),
    ];
    globalThis.addEventListener?.("pagehide", this.#send);
  }

  get #isEnded(): boolean {
    return this.#isStopped || liveStore.get()?.status === "ended";
  }

  /** What the person does goes to the session, or is kept aside once it is over. */
  get #isFollowed(): boolean {
    return !this.#isEnded || (!this.#isStopped && this.#state.keepsAside);
  }

  readonly #sendSoon = (): void => {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      const prepared = this.#inFront?.prepare() ?? Promise.resolve();
      void prepared.finally(this.#send);
    }, QUIET_MS);
  };

  readonly #send = (): void => {
    clearTimeout(this.#timer);
    if (!this.#isFollowed) return;
    this.#inFront?.send(appStore.get().author);
    this.#publishSoon();
  };

  async #keep(change: KeptChange): Promise<void> {
    const isKept = await outbox()
      .add(this.sessionId, this.#person, change)
      .catch(() => true); // the session goes on without
    if (!isKept && !this.#connection.isOpen) showToast(OUTBOX_FULL, "error");
  }

  statusOp(docId: string, id: string, model: string, value: string): void {
    this.#send(); // the server has to know the markup first
    if (!this.#sheetsOf(docId)?.withholds(id)) this.#state.setStatus(docId, id, model, value);
  }

  #tellPresence(isForced = false): void {
    const docId = this.#inFront?.docId ?? null;
    const page = docId && appStore.get().page;
    const presence = `${page} ${docId}`;
    if (!isForced && presence === this.#presence) return;
    if (this.#connection.send({ t: "presence", docId, page: page || null })) this.#presence = presence;
  }

  // ---- What the server tells

  #hear(messages: readonly ServerMessage[]): void {
    // What was just drawn counts as drawn before these messages: nothing in them may replace it unseen.
    this.#send();
    this.#state.receive(messages);
    for (const message of messages) {
      if (message.t === "welcome") void this.#welcomed();
      else if (message.t === "reads") this.#reads.mergeAll(message.reads);
      else if (message.t === "markup" && !isChangeRequest(message.markup)) this.#alert(message.markup, message.by);
      else if (message.t === "document" && !message.removed) void this.#offerMarkupsOf(message.document);
    }
  }

  async #prepare(messages: readonly ServerMessage[]): Promise<void> {
    const markups = messages.flatMap((message) => {
      if (message.t === "markup") return [message.markup];
      return message.t === "welcome" ? message.snapshot.markups : [];
    });
    await this.#inFront?.prepare(markups);
  }

  async #welcomed(): Promise<void> {
    this.#send(); // what was there before can be shared now
    this.#tellPresence(true);
    clearTimeout(this.#asking);
    this.#asking = setTimeout(() => this.#state.askForMissing(), RETURNING_MS);
    const kept = await outbox()
      .pending(this.sessionId, this.#person)
      .catch(() => []);
    if (this.#isEnded) return;
    this.#state.resume(kept);
    this.#send(); // which takes back what was hidden
    const copies = await this.#copies.all();
    if (!this.#isEnded) this.#state.restore(copies);
  }

  readonly #publishSoon = (): void => {
    this.#publishing ??= setTimeout(() => this.#publish(), SHOWING_MS);
  };

  #publish(): void {
    this.#publishing = undefined;
    const { session, you, isWaiting, asking, changes } = this.#state;
    const { pending, unshared } = changes;
    const view = liveStore.get();
    if (!view || currentLiveClient() !== this) return;
    const isEnded = view.status === "ended";
    const status = isEnded ? "ended" : isWaiting ? "waiting" : this.#connection.isOpen ? "open" : view.status;
    liveStore.patch({ snapshot: session, you, status, pending, unshared, asking });
    if (you?.status === "allowed") this.#permit();
    for (const sheets of this.#sheets.values()) sheets.noteKept();
    this.#refreshUnread();
    this.#tellOfClaims();
    this.#tellOfAsking();
  }

  #permit(): void {
    const permissions = {
      saveCopy: this.canDo("saveCopy"),
      print: this.canDo("print"),
      markupAlert: this.canDo("markupAlert"),
      fullControl: this.canAdmin(),
    };
    for (const drawing of this.#sheets.keys()) setSessionPermissions(drawing, permissions);
  }

  /** The session's drawings can become the person's own. */
  get #mayKeep(): boolean {
    return this.canDo("saveCopy") && this.canDo("print");
  }

  #end(reason: string): void {
    this.#connection.stop();
    liveStore.patch({ status: "ended", endedReason: reason });
    if (this.#mayKeep) for (const sheets of this.#sheets.values()) void keepDrafts(sheets, this.sessionId);
    else this.#state.keepsAside = true;
    showToast(endingText(reason));
  }

  // ---- What is new

  /** False for what nobody can see in the drawing in front: a markup that can't be read, or on a page that it lacks. */
  #canBeSeen(docId: string, id: string): boolean {
    const sheets = this.#inFront;
    return sheets?.docId !== docId || sheets.drawing.store.has(id);
  }

  #refreshUnread(): void {
    const view = liveStore.get();
    if (!view || currentLiveClient() !== this) return;
    const unreadOf = (docId: string) => {
      const ids = this.#reads.unreadOf(docId, this.#state.liveMarkups(docId), this.me());
      return ids.filter((id) => !this.#state.isAsAsked(docId, id) && this.#canBeSeen(docId, id));
    };
    const counts = (view.snapshot?.documents ?? []).map(({ id }) => [id, unreadOf(id).length] as const);
    const unreadByDoc = Object.fromEntries(counts);
    const unread = view.docId ? unreadOf(view.docId) : [];
    const isNews = JSON.stringify([unread, unreadByDoc]) !== JSON.stringify([view.unread, view.unreadByDoc]);
    if (isNews) liveStore.patch({ unread, unreadByDoc });
  }

  /** Whoever has read a comment has read its reactions, and the markups of its group. */
  markRead(ids: readonly string[]): void {
    const docId = liveStore.get()?.docId;
    if (!docId) return;
    const store = this.#inFront?.drawing.store;
    const theirs = ids.flatMap(
      (id) => store?.childrenOf(id).filter((one) => !isCommentReply(one) || isReaction(one)) ?? [],
    );
    const marks = [...ids, ...theirs.map(({ id }) => id)].map(
      (id): ReadMark => ({ id, rev: this.#state.serverMarkup(docId, id)?.rev ?? 0 }),
    );
    const moved = this.#reads.merge(docId, marks);
    if (moved.length === 0) return;
    this.#connection.send({ t: "read", docId, marks: moved });
    this.#refreshUnread();
  }

  markAllRead(): void {
    this.markRead(liveStore.get()?.unread ?? []);
  }

  #alert({ docId, id, page, parentId, rev, deleted }: SessionMarkup, by: string): void {
    const isNew = !deleted && rev === 1 && by !== this.me() && this.#canBeSeen(docId, id);
    if (isNew && this.canDo("markupAlert")) this.#alerts.add([{ by, docId, page, isReply: parentId !== null }]);
  }

  // ---- What the person takes along

  /** Gives how many drawings were saved. */
  downloadAll(onProgress: (progress: DownloadProgress) => void): Promise<number> {
    return downloadSessionZip(this.server, this.sessionId, onProgress, this.nameOf);
  }

  downloadReport(format: ReportFormat): Promise<void> {
    return saveSessionReport(this.server, this.sessionId, format, this.#state.session?.info.name || "session");
  }

  /** The drawings stay open: as the person's own copies where the session allows those. */
  leave(showMessage = true): void {
    this.#send();
    const mayKeep = this.#mayKeep;
    this.#isStopped = true;
    this.#stopFetching();
    this.#connection.stop();
    clearTimeout(this.#timer);
    clearTimeout(this.#publishing);
    clearTimeout(this.#asking);
    clearTimeout(this.#telling);
    this.#alerts.stop();
    this.#deletions.stop();
    this.#endVisit();
    for (const off of this.#offs) off();
    globalThis.removeEventListener?.("pagehide", this.#send);
    const left = [...this.#sheets.values()];
    for (const sheets of left) sheets.release();
    this.#sheets.clear();
    if (currentLiveClient() === this) {
      setCurrentLiveClient(null);
      liveStore.set(null);
      liveSessionHooks.savingOf = undefined;
    }
    if (mayKeep) for (const sheets of left) void makeOwnCopy(sheets, this.sessionId);
    refreshSaveTarget();
    const own = mayKeep ? " The drawing stays open here as your own copy." : "";
    if (showMessage) showToast(`You left the session.${own}`);
  }
}

async function makeOwnCopy(sheets: SharedSheets, sessionId: string): Promise<void> {
  setSessionPermissions(sheets.drawing, null);
  recordOrigin(sheets.drawing, null);
  await keepDrafts(sheets, sessionId);
}

/** No server keeps the drawing any more: it has drafts as any other from now on. */
async function keepDrafts(sheets: SharedSheets, sessionId: string): Promise<void> {
  const { drawing } = sheets;
  const file = drawing.disk?.bytes ?? drawing.bytes;
  if (!hasTab(drawing) || !file) return;
  const hasPlace = drawing.drafts.length > 0;
  sheets.makeOwn(hasPlace ? null : await newDraftKey(drawing.name, [file], `${sessionId} ${sheets.docId}`));
  moveReplies(drawing);
}

/** The views are a help: the drawing is open without them. */
async function addRevitViews(map: unknown, drawing: Drawing): Promise<void> {
  try {
    const viewports = revitViewports(map, drawing.pageIds.length);
    const element = makeJsonElement("quorvel-viewports", viewports);
    if (viewports.length > 0) await engineFor(drawing).importXfdf(writeXfdf([], { other: [element] }));
  } catch (error) {
    console.warn("The Revit views of the drawing could not be read:", error);
  }
}
