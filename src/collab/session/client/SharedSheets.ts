import { markupAsRead } from "@app/adapter/documents/saving/asRead";
import { idsOnHiddenLayers } from "@app/adapter/markups/exchange/layerStates";
import { pageWay } from "@app/drawings/drafts/pageWays";
import type { MarkupLayer } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { DEFAULT_AUTHOR } from "@app/state/authorName";
import { isUnsaved, noteChange, noteSaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { markupAsTyped, onTyped } from "@app/state/drawing/typing";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { onColumnDefsSet } from "@app/state/panel-stores/columnDefs";
import type { Annotation, MarkupData } from "@quorvel/annotations/model/markupRecord";
import { isReaction } from "@quorvel/annotations/model/moves-and-reactions/reactions";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import { SharedStacking } from "../../SharedStacking";
import { stayHidden } from "../../stayHidden";
import type { SessionMarkup } from "../protocol/sessionRecords";
import {
  applyRemoteMarkups,
  REMOTE_CHANGE,
  readMarkupAhead,
  readPayload,
  reviewsIn,
  type SheetsOfSession,
} from "../shared-markups/applyRemoteMarkups";
import { isFollowing } from "../shared-markups/following";
import type { LiveSessionState } from "../shared-markups/LiveSessionState";
import { collectLocalMarkups, payloadOf } from "../shared-markups/localMarkups";
import type { RemoteChange } from "../shared-markups/RemoteNews";
import type { LocalMarkup } from "../shared-markups/SharedDocument";
import { type StatusChoice, statusesInstead, statusOpsSince } from "../shared-markups/statusChanges";

const SLICE_MS = 12;
/** What is kept through a crash has a limit, and changes that are on their way need room, too. */
const MOST_HIDDEN_KEPT = 1000;

/** What holds until the drawing has other pages. */
type PageWays = Pick<SheetsOfSession, "pageIds" | "toSession" | "toDrawing" | "ahead">;

/** A drawing here that shows a document of the session. */
export class SharedSheets {
  /** The pages of the session's document. */
  readonly #pageIds: readonly string[];
  readonly #fileIds = new Set<string>();
  /** Of these, those that the person never deleted. One that they bring back isn't just offered. */
  readonly #offeredIds = new Set<string>();
  readonly #deletedIds = new Set<string>();
  readonly #statusLengths = new Map<string, number>();
  /** What undoing and redoing have done to the review states since the last `send`. */
  #redecided: readonly StatusChoice[] = [];
  /** The review states that markups brought along, by id. Nobody else in the session knows of them. */
  readonly #ownReviews = new Map<string, MarkupData>();
  readonly #stacking = new SharedStacking();
  readonly #unfollow: () => void;
  /** The drawing holds its file's markups and the session's. Before that, nothing that is missing counts as deleted. */
  #isInStep = false;
  /** How many of the drawing's changes were such that the session keeps them. */
  #sharedChanges: number;
  /** Every markup that was drawn here went out with the last `send`. */
  #isAllSent = false;
  /** Nothing has happened here since the last `send`: thousands of changes can come from others in a moment. */
  #isTold = false;
  /**
   * Somebody has drawn since a legend was last written here. One that only follows another window's isn't sent: the two would
   * go on for ever where they show different layers.
   */
  #hasNews = false;
  #hidesAll = false;
  /** The layers at the last `send`. */
  #layers: readonly MarkupLayer[] = [];
  /** What the others don't get before it is shown here. */
  #hidden: readonly (LocalMarkup & { readonly isHidden: true })[] = [];
  /** The ids of all markups that the others didn't get with the last `send`. */
  #withheld: ReadonlySet<string> = new Set();
  /** The person was told that a session shares markups, and no pages. */
  #knowsOfPages = false;
  /** The same of the markup list's columns. */
  #knowsOfColumns = false;
  /** The drawing's pages at the last `send`. */
  #sentPageIds: readonly string[];
  #isApplying = false;
  #isJoining = false;
  #ways: PageWays;

  constructor(
    readonly docId: string,
    readonly drawing: Drawing,
    private readonly state: LiveSessionState,
    private readonly onEdit: () => void,
  ) {
    this.#pageIds = drawing.pageIds;
    this.#sentPageIds = drawing.pageIds;
    this.#sharedChanges = drawing.changes;
    this.#ways = { pageIds: drawing.pageIds, toSession: (page) => page, toDrawing: (page) => page, ahead: new Map() };
    const noteOfFile = ({ id }: Annotation) => {
      this.#fileIds.add(id);
      this.#offeredIds.add(id);
    };
    drawing.store.all().forEach(noteOfFile);
    state.forgetSheets(docId);
    const stopTyped = onTyped((typed) => {
      if (typed.drawing !== drawing) return;
      this.#sharedChanges++; // the session gets it once the typing ends
      onEdit();
    });
    const stopChanges = drawing.store.events.on("change", (change) => {
      const { origin, added, modified, removed } = change;
      for (const { id } of added) this.#deletedIds.delete(id);
      // What follows other markups, as a legend does, says that it is from elsewhere.
      const follows = origin === "remote" && !this.#isApplying;
      const isNews = follows && this.#hasNews && modified.length > 0;
      if (origin !== "remote" || isNews) this.#isTold = false;
      if (origin !== "remote") this.#hasNews = true;
      else if (isNews) this.#hasNews = false;
      if (origin === "import") {
        // Later ones were brought in by the person.
        if (this.#isInStep) {
          this.#stacking.follow(change);
          onEdit();
        } else added.forEach(noteOfFile);
        return;
      }
      const touched = [...added, ...removed, ...modified.map(({ after }) => after)];
      if (touched.every(({ type }) => type !== "unknown")) this.#sharedChanges++;
      if (follows) onEdit();
      if (origin === "remote") return;
      this.#stacking.follow(change);
      if (origin === "undo" || origin === "redo") {
        const redecided = modified.flatMap(({ before, after }) => statusesInstead(before, after));
        this.#redecided = [...this.#redecided, ...redecided];
      }
      for (const { id } of removed) {
        this.#deletedIds.add(id);
        this.#offeredIds.delete(id);
      }
      onEdit();
    });
    const stopColumns = onColumnDefsSet(() => {
      if (frontDrawing() !== drawing || this.#knowsOfColumns) return;
      this.#knowsOfColumns = true;
      showToast(
        "Only you see the columns as you changed them, but what you fill in goes to the others with the markups.",
      );
    });
    this.#unfollow = () => {
      stopColumns();
      stopTyped();
      stopChanges();
    };
  }

  release(): void {
    this.#unfollow();
  }

  /** The drawing has read its file's markups by now: those of the session can follow. */
  get isReadyToJoin(): boolean {
    return !this.#isInStep && this.drawing.ownMarkups !== "unread";
  }

  /**
   * Sends what the person did. To be called before anything of the server's is applied: that would replace what was just
   * drawn.
   */
  send(author: string): void {
    const { state, docId, drawing } = this;
    if (drawing.ownMarkups === "unread" || this.#isApplying || this.#isJoining) return;
    if (!this.#isInStep) {
      this.#isInStep = true;
      this.#noteReviews();
      this.#stacking.readFile(drawing.store.all().filter(({ id }) => this.#fileIds.has(id)));
      state.catchUp(docId);
    }
    const laid = this.#layLeftHidden();
    const hidesAll = hiddenMarkupHooks.hideMarkups?.() ?? false;
    const { layers } = appStore.get();
    const hasSamePages = drawing.pageIds === this.#sentPageIds;
    const isSame = hasSamePages && hidesAll === this.#hidesAll && layers === this.#layers;
    if (this.#isTold && isSame && laid.length === 0) {
      this.#keepTyped();
      return;
    }
    this.#isTold = state.takesChanges;
    this.#hidesAll = hidesAll;
    this.#layers = layers;
    this.#change(() => this.#stacking.settle(drawing.store));
    const markups = drawing.store.all();
    const way = this.#pageWays().toSession;
    const unseen = idsOnHiddenLayers(layers, markups);
    const local = collectLocalMarkups(markups, { sharedIds: state.sharedIds(docId), hidesAll, unseen, way });
    const sent = new Set(local.map(({ id }) => id));
    const unsent = markups.filter(({ id }) => !sent.has(id) && !this.#fileIds.has(id));
    const all = { sharedIds: new Set(unsent.map(({ id }) => id)), hidesAll: false, way };
    const hidden = collectLocalMarkups(unsent, all).slice(-MOST_HIDDEN_KEPT);
    this.#hidden = hidden.map((markup) => ({ ...markup, isHidden: true }));
    this.#isAllSent = state.takesChanges && unsent.length === 0;
    state.syncLocal(docId, local, { isDeleted: (id) => this.#deletedIds.has(id), fileIds: this.#offeredIds });
    this.#noteReviews();
    const redecided = [...this.#redecided.filter(({ id }) => sent.has(id)), ...this.#decidedBefore(markups, sent)];
    this.#redecided = [];
    this.#withheld = new Set(markups.flatMap(({ id }) => (sent.has(id) ? [] : id)));
    for (const { id } of redecided) this.#statusLengths.delete(id);
    const looked = markups.filter(({ id }) => sent.has(id) || !this.#statusLengths.has(id));
    for (const { id, model, value } of [...redecided, ...statusOpsSince(looked, author, this.#statusLengths)]) {
      state.setStatus(docId, id, model, value);
    }
    if (!hasSamePages && !this.#knowsOfPages) {
      this.#knowsOfPages = true;
      showToast("Only you see the pages as you changed them: the others in the session keep theirs.");
    }
    if (!hasSamePages && state.takesChanges) {
      this.#sentPageIds = drawing.pageIds;
      state.catchUp(docId); // pages that are back don't have what others did meanwhile
    }
    this.noteKept();
    for (const rid of laid) state.changes.settled(rid); // kept anew by now
  }

  /** The others don't have the markup yet: its review states go to them with it. */
  withholds(id: string): boolean {
    return this.#withheld.has(id);
  }

  /** The review states of markups that go to the others only now. */
  #decidedBefore(markups: readonly Annotation[], sent: ReadonlySet<string>): readonly StatusChoice[] {
    const shown = markups.filter(({ id }) => this.#withheld.has(id) && sent.has(id));
    return shown.flatMap((markup) =>
      statusesInstead({ ...markup, data: this.#ownReviews.get(markup.id) ?? {} }, markup),
    );
  }

  /** Reads what the session holds already. Only then the drawing takes part in it. */
  async join(): Promise<void> {
    this.#isJoining = true;
    await this.prepare(this.state.liveMarkups(this.docId)).finally(() => {
      this.#isJoining = false;
    });
  }

  /** Does ahead what takes long in `send` and in applying these markups. The page answers input meanwhile. */
  async prepare(markups: readonly SessionMarkup[] = []): Promise<void> {
    const { docId, drawing } = this;
    const pause = pauseEvery(SLICE_MS);
    const { toSession } = this.#pageWays();
    for (const markup of this.#isTold ? [] : drawing.store.all()) {
      await pause();
      payloadOf(markup, toSession);
    }
    const sheets = this.#sheets((id) => id);
    for (const markup of markups) {
      if (markup.docId !== docId || markup.deleted) continue;
      await pause();
      if (frontDrawing() !== drawing) return;
      readMarkupAhead(drawing.store, markup, sheets);
    }
  }

  /** The drawing must be in front. */
  apply(change: RemoteChange, nameOf: (id: string) => string): void {
    if (!this.#isInStep) return; // it catches up later
    this.#change(() => this.#applyNow(change, nameOf));
  }

  /** Changes the sheets for other reasons than the person's doing. */
  #change(run: () => void): void {
    this.#isApplying = true; // views that follow the change may ask to send
    try {
      this.drawing.store.transaction(run, REMOTE_CHANGE);
    } finally {
      this.#isApplying = false;
    }
  }

  #applyNow(change: RemoteChange, nameOf: (id: string) => string): void {
    const { store } = this.drawing;
    if (change.remove.length > 0 || change.put.some(({ markup }) => !isFollowing(markup.payload))) this.#hasNews = true;
    const applied = applyRemoteMarkups(store, change, this.#sheets(nameOf));
    this.#stacking.restack(store);
    this.#ways.ahead.clear();
    this.state.noteApplied(this.docId, applied);
    if (change.remove.length > 0 || change.put.some(({ markup }) => markup.parentId)) this.#keepLateAnswers();
    const changed = change.put.flatMap(({ markup }) => store.get(markup.id) ?? []);
    for (const { id } of changed) this.#statusLengths.delete(id);
    statusOpsSince(changed, "", this.#statusLengths); // what others gave isn't news of this person's
  }

  /**
   * Somebody deleted a markup before the server had this person's answer to it. The answer becomes a note for everybody: as
   * one to nothing it would be on no sheet, and nobody could delete it.
   */
  #keepLateAnswers(): void {
    const { store } = this.drawing;
    const isUnsent = (id: string) => !this.#fileIds.has(id) && !this.state.serverMarkup(this.docId, id);
    const isLate = (markup: Annotation) =>
      isCommentReply(markup) && !store.has(markup.inReplyTo!) && isUnsent(markup.id);
    const late = store.all().filter((markup) => isLate(markup) && !isReaction(markup));
    if (late.length === 0) return;
    store.put(late.map((markup) => ({ ...markup, inReplyTo: null, replyType: null })));
    this.#isTold = false;
    this.onEdit();
  }

  /** A markup as the drawing's file brought it along. */
  inFile(id: string): Annotation | undefined {
    return markupAsRead(this.drawing, id);
  }

  #sheets(nameOf: (id: string) => string): SheetsOfSession {
    return {
      nameOf,
      authorOf: ({ id, owner }, told) => {
        const { you, session } = this.state;
        // The file's markups are their authors', though the session's owner has offered them.
        const isFromFile = this.#fileIds.has(id) && owner === session?.info.owner;
        if (isFromFile || owner === "") return told;
        return owner === you?.id ? ownAuthor(nameOf(owner), told) : sentBy(nameOf(owner), told);
      },
      prepare: (markup) => engineInFront().prepareIncomingMarkup(markup),
      inFile: (id) => this.inFile(id),
      reviewsOf: (id) => this.#ownReviews.get(id) ?? {},
      ...this.#pageWays(),
    };
  }

  /** What a markup has when it is first seen here is no review of this session. */
  #noteReviews(): void {
    for (const { id, data } of this.drawing.store.all()) {
      if (!this.#statusLengths.has(id)) this.#ownReviews.set(id, reviewsIn(data));
    }
  }

  /**
   * Nobody else keeps the drawing from now on: it is unsaved, and has drafts as any other, at `draftKey` if they have no place
   * yet.
   */
  makeOwn(draftKey: string | null): void {
    const { drawing } = this;
    if (draftKey && drawing.drafts.length === 0) drawing.drafts = [{ key: draftKey, pageIds: this.#pageIds }];
    if (drawing.changes > 0) noteChange(drawing);
    this.#keepTyped();
  }

  /** What an earlier visit left on hidden layers comes back as it was: hidden. Gives the names under which it was kept. */
  #layLeftHidden(): readonly string[] {
    const { state, docId, drawing } = this;
    const { store } = drawing;
    const left = state.leftHidden(docId);
    if (left.size === 0 || frontDrawing() !== drawing) return [];
    const sheets = this.#sheets((id) => id);
    const server = { rev: 0, owner: state.you?.id ?? "", statuses: [], deleted: false };
    const back = [...left.values()].flatMap(({ rid, op }) => {
      const markup = store.get(op.id) ?? readPayload({ ...op, ...server }, sheets);
      return markup ? { rid, markup } : [];
    });
    left.clear();
    const missing = back.flatMap(({ markup }) => (store.has(markup.id) ? [] : markup));
    const markups = stayHidden(drawing, missing, new Set(missing.map(({ id }) => id)));
    store.put(markups, { origin: "import", source: "import", keepDates: true });
    return back.map(({ rid }) => rid);
  }

  /** The others get what somebody types once it is typed. After a crash they get it when the person is back. */
  #keepTyped(): void {
    const { drawing, docId, state } = this;
    const isOwn = drawing.drafts.length > 0; // those have it
    const ids = isOwn ? [] : new Set(Array.from(drawing.typing.keys(), ({ id }) => id));
    const markups = Array.from(ids).flatMap((id) => {
      const markup = drawing.store.get(id);
      return (markup && markupAsTyped(drawing, markup)) ?? [];
    });
    const sharedIds = markups.length > 0 ? state.sharedIds(docId) : new Set<string>();
    const way = this.#pageWays().toSession;
    const typed = collectLocalMarkups(markups, { sharedIds, hidesAll: true, way });
    state.changes.keepForLater(docId, isOwn ? typed : [...typed, ...this.#hidden]);
  }

  /** Once the server has all markups, nothing is unsaved but what no session keeps, as page scales. */
  noteKept(): void {
    this.#keepTyped();
    const { drawing, state } = this;
    const isAllShared = drawing.changes === this.#sharedChanges && drawing.typing.size === 0;
    const isKept = this.#isAllSent && state.changes.pending === 0 && isAllShared;
    if (isKept && isUnsaved(drawing)) noteSaved(drawing, drawing.changes);
  }

  /** Pages may have been moved, put in or taken out here. */
  #pageWays(): PageWays {
    const { pageIds } = this.drawing;
    if (this.#ways.pageIds !== pageIds) {
      const back = pageWay(this.#pageIds, pageIds);
      this.#ways = { pageIds, toSession: pageWay(pageIds, this.#pageIds), toDrawing: back, ahead: new Map() };
    }
    return this.#ways;
  }
}

/** Whoever may change everybody's markups sends this person's back with the name that `sentBy` gives them. */
function ownAuthor(sender: string, told: string | null): string | null {
  if (told === sender) return appStore.get().author;
  return told?.startsWith(`${sender} (`) ? told.slice(sender.length + 2, -1) : told;
}

/** Anybody can write any name on a markup, or load those of others: who sent it stands first. */
function sentBy(sender: string, author: string | null): string {
  if (!author || [sender, DEFAULT_AUTHOR].includes(author)) return sender;
  return author.startsWith(`${sender} (`) ? author : `${sender} (${author})`;
}
