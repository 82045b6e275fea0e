/*
 * Carries out what commands change in the markups of the open drawing: style, status, replies,
 * reactions, groups, copies and history. Writing operations first fetch the engine through
 * engineFor, and most run inside asStep, so that one command can be undone in one go. A style or
 * status edit takes a longer path: plainChanges works out what is alike for the markups, meantIds
 * widens the ids to groups where needed, and edited builds a patch for one markup from several
 * small functions. Those functions return partial patches that are spread together, so their order
 * decides which one wins. The clipboard and the record of new status entries live in the adapter's
 * state, not in this closure.
 */
import { quantitySystemOf } from "@app/model/measuring/measurementLabels";
import { systemOfLabels } from "@app/model/measuring/quantity-units/labelUnits";
import { isNoScale } from "@app/model/measuring/rules/noScale";
import type { MeasureChoice } from "@app/model/saved-tools/savedTool";
import { definitionOf, stampStatusColours } from "@app/model/stamps/builtInStamps";
import { dateLocale } from "@app/model/stamps/dateLocale";
import { namedLate, restatusStamp } from "@app/model/stamps/dynamicStamp";
import { appStore } from "@app/state/app-store/appStore";
import type { EditOperations, MarkupEdit } from "@app/state/engine-access/operations/edits";
import { colourFromHex } from "@quorvel/annotations/drawing/borderStyles";
import { markupAsSeen } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { readDynamicStamp } from "@quorvel/annotations/model/data-records/filledStamp";
import { DYNAMIC_STAMP_KEY, MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupData } from "@quorvel/annotations/model/markupRecord";
import { addReaction, isReaction } from "@quorvel/annotations/model/moves-and-reactions/reactions";
import { type MarkupPatch, makeReply, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { carriesLabel } from "@quorvel/annotations/model/operations/labelAndComment";
import {
  MARKUP_LIMITS,
  readReviewStatus,
  readStatusHistory,
  type StatusChange,
  statusHistoryKey,
  storedHistory,
} from "@quorvel/annotations/model/reviewData";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { runsToRichText } from "@quorvel/annotations/rich-text/runs/writeRuns";
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { PageGeometry, Point } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, transformPoint, transformVector } from "@quorvel/core/geometry/matrix";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { Scale } from "@quorvel/measure/scales/scale";
import { isImperialUnit } from "@quorvel/measure/units/units";
import { deleteMarkups, duplicateMarkups, isCopyable, pasteCopied } from "@quorvel/tools/editing/markupOperations";
import {
  canEditMarkup,
  type EditRights,
  groupHead,
  groupMarkups,
  groupsOf,
  isCommentReply,
  mayEditByAuthor,
  ungroupMarkups,
} from "@quorvel/tools/selection/markupSelection";
import { geometryUnder } from "../documents/lifecycle/sheets";
import { reformatted } from "../documents/readers/readerOperations";
import type { Adapter } from "../engine/adapter";
import type { MarkupEngine } from "../engine/openDrawing";
import { withoutData } from "../measuring/page-scales/rescaling";
import { plainDashes } from "../tools/drawing-tools/engineStyle";
import { refitFreeText } from "./creation/freeTextBoxes";
import { fitted } from "./exchange/incomingMarkups";

/** How far beside the originals people see their copies, in points of paper. */
const COPY_OFFSET: Point = { x: 12, y: -12 };

/** What commands change in the markups of the drawing in front. */
export function editOperations(adapter: Adapter): EditOperations {
  const { state } = adapter;

  /** The markups under the tools; throws where a part of the engine or the drawing is missing. */
  function engineFor(part: "annotations" | "editing"): MarkupEngine {
    adapter.requireEngine(part);
    return adapter.mk(adapter.needDoc());
  }

  /** One edit of a person's is one step to undo, unless several are being gathered. */
  function asStep<Result>({ history }: MarkupEngine, edit: () => Result): Result {
    // Flushing first closes whatever was still pending, so that it doesn't melt into this edit;
    // flushing afterwards keeps the next edit out of this one. While isOneHistoryStep is set both
    // are skipped, and whoever set it decides where the step ends.
    if (!state.isOneHistoryStep) history.flush();
    const result = edit();
    if (!state.isOneHistoryStep) history.flush();
    return result;
  }

  return {
    // Gives null where no drawing is open, while the operations that go through engineFor throw.
    annotationStore: () => state.doc?.mk?.store ?? null,

    // Unlike the replies and the group commands, this doesn't go through asStep, so it closes no
    // history step itself.
    updateMarkups(ids, edit) {
      const { store } = engineFor("annotations");
      store.transaction(
        (date) => {
          const plain = plainChanges(edit);
          // The ids are settled before the first update, so changes made in the loop can't alter
          // which markups are meant.
          for (const id of meantIds(store, ids, edit)) {
            const markup = store.get(id);
            // An id may belong to a markup that is gone by now; it is passed over and the others
            // are still changed.
            if (!markup) continue;
            const sheet = geometryUnder(adapter, markup);
            const changed = edited(markup, { edit, plain, date, sheet, recorded: state.recordedHistory });
            // Compared by identity: where edited hands back the very object it was given, nothing
            // is written to the store.
            if (changed !== markup) store.update(id, () => changed);
          }
        },
        { source: edit.status === undefined ? "style" : "status" },
      );
    },

    // Computes the same result as updateMarkups for one markup without storing it. The empty set
    // is thrown away afterwards, so a status tried out here leaves no key in
    // state.recordedHistory.
    markupWithEdit(markup, edit) {
      const plain = plainChanges(edit);
      const sheet = geometryUnder(adapter, markup);
      return edited(markup, { edit, plain, date: Date.now(), sheet, recorded: new Set() });
    },

    addReply(id, text, author, rich) {
      const mk = engineFor("annotations");
      const parent = mk.store.get(id);
      // A reply needs its parent, so a missing one is an error here, whereas deleteReply and
      // toggleReaction quietly return.
      if (!parent) throw new Error("the markup is gone");
      const reply = makeReply(parent, { contents: text, author: author || null });
      // An empty list of runs counts as no rich text: both it and undefined give null, and the
      // reply has its plain contents alone.
      const richContents = rich?.length ? runsToRichText(rich) : null;
      asStep(mk, () => mk.store.add({ ...reply, richContents }, { source: "reply" }));
    },
    deleteReply(id) {
      const mk = engineFor("editing");
      const { store } = mk;
      const reply = store.get(id);
      // The check here and the deletion below are both made with admin set, so they go by the same
      // rights.
      const rights = { user: store.currentUser, admin: true };
      if (!reply || !isCommentReply(reply) || !canEditMarkup(reply, rights)) return;
      // Reactions are left out because they belong to the reply itself; only answers in words move
      // up. With B answering A and C answering B, deleting B makes C an answer to A.
      const answers = store.childrenOf(id).filter((answer) => !isReaction(answer));
      asStep(mk, () =>
        store.transaction(() => {
          // Answers to it are somebody's words: they stay, as answers to what it answered.
          for (const answer of answers) store.update(answer.id, { inReplyTo: reply.inReplyTo });
          // Comes after the answers have moved, so none of them is left pointing at a reply that
          // no longer exists. The shared transaction keeps both changes together.
          deleteMarkups(store, [id], { admin: true });
        }),
      );
    },
    // The same emoji from the same author takes the reaction back, another one adds to it. Replies
    // that are comments take no reactions.
    toggleReaction(id, emoji, author) {
      const mk = engineFor("annotations");
      const { store } = mk;
      const markup = store.get(id);
      if (!markup || isCommentReply(markup)) return;
      // A reaction without an author counts as one by "". That matches the way it is added below,
      // where an empty author is stored as null, so a person without a name can take a reaction
      // back too.
      const isSame = (reply: Annotation) =>
        isReaction(reply) && reply.contents.trim() === emoji.trim() && (reply.author ?? "") === author;
      const existing = store.childrenOf(id).find(isSame);
      asStep(mk, () => {
        if (existing) deleteMarkups(store, [existing.id], { admin: true });
        else store.add(addReaction(markup, emoji, author || null), { source: "reply" });
      });
    },

    deleteSelected() {
      const mk = engineFor("editing");
      return asStep(mk, () => deleteMarkups(mk.store, mk.selection.ids)).length;
    },
    duplicateSelected() {
      const mk = engineFor("editing");
      // Locked markups, unknown types and comment replies are not duplicated; the rest of the
      // selection still is.
      const isTaken = (markup: Annotation) =>
        !markup.flags.locked && markup.type !== "unknown" && !isCommentReply(markup);
      const ids = mk.selection.annotations.filter(isTaken).map(({ id }) => id);
      // Returns before asStep, so a command with nothing to copy doesn't touch the history.
      if (ids.length === 0) return 0;
      // Page indexes count from 0 and readerSpace counts from 1. As a vector, the offset takes on
      // the turn and scale of the matrix but not its shift, so copies lie to the right and below
      // as people see the sheet, even on a turned page. Without a reader space the offset is used
      // as it stands.
      const offsetOn = (page: PageIndex) =>
        transformVector(adapter.readerSpace(page + 1)?.toPage ?? IDENTITY_MATRIX, COPY_OFFSET);
      const copies = asStep(mk, () => duplicateMarkups(mk.store, ids, offsetOn));
      adapter.carryLayer(adapter.needDoc(), ids, copies);
      // The copies become the selection, so duplicating again starts from them: the second copy
      // lies 24 points beside the original, not on top of the first.
      mk.selection.set(copies.map(({ id }) => id));
      return copies.length;
    },
    groupSelected() {
      const mk = engineFor("editing");
      const { ids } = mk.selection;
      if (ids.length < 2) return 0;
      asStep(mk, () => groupMarkups(mk.store, ids[0], ids.slice(1)));
      // Selects the ids that were read before grouping, whatever grouping did to the selection.
      mk.selection.set(ids);
      const head = groupHead(mk.store, ids[0]);
      const joined = ids.filter((id) => groupHead(mk.store, id) === head).length; // what may not be changed stays out
      // One markup alone is no group. If three are selected and one stays out, this returns 2; if
      // only the first is left under its own head, joined is 1 and the answer is 0.
      return joined > 1 ? joined : 0;
    },
    ungroupSelected() {
      const mk = engineFor("editing");
      // The number is read before the edit and compared afterwards: a changed revision is how the
      // caller learns that something really was ungrouped.
      const { revision } = mk.store;
      asStep(mk, () => ungroupMarkups(mk.store, mk.selection.ids));
      return mk.store.revision !== revision;
    },

    copySelected() {
      const markups = engineFor("editing").selection.annotations.filter(isCopyable);
      // Copying nothing leaves the earlier clipboard as it was.
      if (markups.length === 0) return 0;
      // Markups are kept as they look on their sheet, not in the coordinates of its page, so that
      // they can be pasted upright on a page that is turned differently. The clipboard belongs to
      // the adapter's state and not to a drawing, so it can be pasted into another one.
      state.clipboard = markups.map((markup) => {
        const sheet = adapter.readerSpace(markup.page + 1);
        return sheet ? markupAsSeen(markup, sheet) : markup;
      });
      return markups.length;
    },
    paste(position = null) {
      const mk = engineFor("editing");
      const open = adapter.needDoc();
      const { clipboard } = state;
      // Without a position the page in front is meant. The app store counts pages from 1: page 3
      // there is index 2 here, and readerSpace is asked for 3 again.
      const page = position?.page ?? appStore.get().page - 1;
      const sheet = adapter.readerSpace(page + 1);
      if (!clipboard || !sheet) return 0;
      // The point comes in page coordinates and is turned into those of the sheet as seen, the
      // same in which the clipboard holds its markups. Without a position, at stays null.
      const target = { page, sheet, at: position && transformPoint(sheet.fromPage, position.point) };
      const { heldIds, labelUnits } = open.drawing;
      // Only measurements whose id is not among heldIds are fitted to the units of this drawing;
      // other markups pass through unchanged.
      const copied = clipboard.map((markup) =>
        markup.measure && !heldIds.has(markup.id)
          ? followingUnits(markup, adapter.settingsForPage(page).scale, labelUnits)
          : markup,
      );
      const pasted = asStep(mk, () => pasteCopied(mk.store, copied, target));
      const originals = clipboard.map(({ id }) => id);
      adapter.carryLayer(open, originals, pasted);
      // When nothing could be pasted, the selection stays as it is.
      if (pasted.length > 0) mk.selection.set(pasted.map(({ id }) => id));
      return pasted.length;
    },

    undo() {
      engineFor("editing").history.undo();
    },
    redo() {
      engineFor("editing").history.redo();
    },

    selectionMayEdit() {
      const mk = state.doc?.mk;
      // With no drawing open there is nothing that forbids editing, so the answer is true.
      return !mk || mayEditAll(mk.selection.annotations, mk.store.rights);
    },
    markupDragging() {
      const tools = state.doc?.mk?.tools;
      return tools !== undefined && (tools.previewIds.size > 0 || tools.shift !== null);
    },

    // The markup goes through fitted first, and reformatted works on the result.
    prepareIncomingMarkup: (markup) => reformatted(adapter, fitted(markup)),
  };
}

/**
 * What was measured in feet in another drawing keeps its figures on a metric sheet until it gets the scale of that sheet. Then
 * it is told in metres like all the rest, and doesn't make feet the unit of this drawing. Units that people chose for the drawing
 * hold at once.
 */
function followingUnits(markup: Annotation, scale: Scale, chosen: MeasureChoice | null): Annotation {
  // Units chosen for the drawing win over the automatic switch below, and they apply even where
  // the sheet has no scale yet.
  if (chosen?.unitsChosen) {
    const { units, precision } = chosen;
    const kept = withoutData(markup, MARKUP_DATA_KEYS.unitsAuto); // the next scale is not to change them
    // A measurement already in the chosen system keeps its own units and precision; only one from
    // the other system is given those of the drawing.
    if (systemOfLabels(units, scale.world.unit) === quantitySystemOf(markup)) return kept;
    const told = { [MARKUP_DATA_KEYS.units]: units, [MARKUP_DATA_KEYS.precision]: precision };
    return { ...kept, data: { ...kept.data, ...told } };
  }
  const isImperial = isImperialUnit(scale.world.unit);
  // On a sheet in metres isImperial is false. A measurement in metres gives false === false and
  // stays as it is; one in feet gives false === true and goes on to be marked. Its figures don't
  // change here, only the flag is set.
  if (isNoScale(scale) || isImperial === (quantitySystemOf(markup) === "imperial")) return markup;
  return { ...markup, data: { ...markup.data, [MARKUP_DATA_KEYS.unitsAuto]: true } };
}

/** A group is one row to people: whoever puts it on another layer means all of it, and whoever renames a count all markers. */
function meantIds(store: AnnotationStore, ids: readonly string[], { subject, layer }: MarkupEdit): Iterable<string> {
  // Edits of neither name nor layer concern just the given ids, not their groups.
  if (subject === undefined && layer === undefined) return ids;
  const rights = store.rights;
  const isMeant = (member: Annotation) =>
    (layer !== undefined || isCountMarker(member)) && canEditMarkup(member, rights);
  const meant = groupsOf(store, ids).flat().filter(isMeant);
  // The given ids stay in whatever the filter says; it only decides about the other members. If a
  // is given, b may be edited and c may not, a new layer goes to a and b. The set drops ids that
  // are both given and found through the group.
  return new Set([...ids, ...meant.map(({ id }) => id)]);
}

/**
 * Keyed by the array itself, so an answer lasts as long as that selection and is then freed with
 * it. This holds only while such an array is replaced and not changed in place.
 */
const editability = new WeakMap<readonly Annotation[], { readonly rights: EditRights; readonly isFree: boolean }>();

/** Whether nobody else's and no read-only markup is among them. Every frame asks, and thousands may be selected. */
function mayEditAll(markups: readonly Annotation[], rights: EditRights): boolean {
  const known = editability.get(markups);
  // Rights are compared by their fields, because an equal object may be a new one. When they
  // differ, the answer is worked out again and replaces the old one.
  if (known?.rights.user === rights.user && known.rights.admin === rights.admin) return known.isFree;
  // A locked one can be unlocked.
  const isFree = markups.every((markup) => mayEditByAuthor(markup, rights) && !markup.flags.readOnly);
  editability.set(markups, { rights, isFree });
  return isFree;
}

interface EditInHand {
  readonly edit: MarkupEdit;
  /** What it changes in each of the markups alike. */
  readonly plain: MarkupPatch;
  /**
   * Without a date the markup keeps its modifiedAt.
   */
  readonly date: number | undefined;
  /**
   * With null the user unit counts as 1 and the text box is refitted without a crop box.
   */
  readonly sheet: PageGeometry | null;
  /** Gets the new entries of status histories. */
  readonly recorded: Set<string>;
}

/**
 * Stores nothing, but reviewData adds to recorded along the way.
 */
function edited(markup: Annotation, { edit, plain, date, sheet, recorded }: EditInHand): Annotation {
  const newData = { ...reviewData(markup, edit, recorded), ...labelData(markup, edit) };
  // Setting the layer or comment a markup already has must not count as a change, or the markup
  // would get a new date for nothing.
  const changesData = Object.entries(newData).some(([key, value]) => markup.data[key] !== value);
  const data = changesData ? { ...markup.data, ...newData } : markup.data;
  // Later parts override earlier ones. stampChanges follows plain because a new stamp status
  // brings its own author, and it is given data with the entries from above, since its own data
  // replaces that field as a whole.
  const patch: MarkupPatch = {
    ...(changesData && { data }),
    ...plain,
    ...(edit.author !== undefined && namedLate({ ...markup, data }, edit.author)),
    ...penAndTextChanges(markup, edit, sheet?.userUnit),
    ...lineChanges(markup, edit),
    ...stampChanges(markup, edit, data),
    ...(edit.locked !== undefined &&
      edit.locked !== markup.flags.locked && { flags: { ...markup.flags, locked: edit.locked } }),
  };
  // Only a patch with at least one field gets a date, so an edit that doesn't apply to this type
  // of markup leaves modifiedAt alone.
  const isDated = date !== undefined && Object.keys(patch).length > 0;
  const changed = updateAnnotation(markup, isDated ? { ...patch, modifiedAt: date } : patch);
  if (markup.type !== "freetext" || changed.type !== "freetext") return changed;
  // The box is fitted last, since it needs both the old text and the new one with its font and
  // contents already changed.
  return updateAnnotation(changed, refitFreeText(markup, changed, sheet?.cropBox ?? null));
}

function plainChanges({ color, opacity, fill, subject, author }: MarkupEdit): MarkupPatch {
  // Undefined means untouched, so an opacity of 0 is a real value. A fill that is given but empty
  // removes the filling by making it transparent.
  return {
    ...(color !== undefined && { colour: colourFromHex(color) }),
    ...(opacity !== undefined && { opacity }),
    ...(fill !== undefined && { fillColour: fill ? colourFromHex(fill) : TRANSPARENT }),
    ...(subject !== undefined && { subject }),
    ...(author !== undefined && { author }),
  };
}

/** Sizes are told in points of paper. */
function penAndTextChanges(markup: Annotation, edit: MarkupEdit, userUnit = 1): MarkupPatch {
  const { color, width, fontSize, contents, richContents } = edit;
  // Free text holds a colour in its font besides its own, so a new colour has to reach both.
  const font =
    markup.type === "freetext" && (color !== undefined || fontSize !== undefined)
      ? {
          ...markup.font,
          ...(color !== undefined && { colour: colourFromHex(color) }),
          ...(fontSize !== undefined && { size: fontSize / userUnit }),
        }
      : null;
  // Where the text is a measurement's label, contents are not written here; labelData puts them
  // into the comment instead.
  const takesText = !carriesLabel(markup);
  // Stored sizes are in units of the page: a width of 3 points on a page with a user unit of 2 is
  // stored as 1.5.
  return {
    ...(width !== undefined && { strokeWidth: width / userUnit }),
    ...(font && { font }),
    ...(takesText && contents !== undefined && { contents }),
    ...(takesText && richContents !== undefined && { richContents }),
  };
}

function lineChanges(markup: Annotation, { dashed, startArrow, endArrow }: MarkupEdit): MarkupPatch {
  // Only lines and polylines have ends, so arrows are ignored for other types in a mixed
  // selection.
  const hasEnds = markup.type === "line" || markup.type === "polyline";
  const ending = (isArrow: boolean) => (isArrow ? "OpenArrow" : "None");
  // A cloudy border is a style of its own and would be lost if dashes were set or removed.
  const takesDashes = dashed !== undefined && markup.border.style !== "cloudy";
  return {
    ...(takesDashes && { border: dashed ? plainDashes(markup.strokeWidth) : { style: "solid" } }),
    ...(hasEnds && startArrow !== undefined && { startEnding: ending(startArrow) }),
    ...(hasEnds && endArrow !== undefined && { endEnding: ending(endArrow) }),
  };
}

/**
 * A stamp with a status of its own is a record: another status is decided now, by whoever sets it, and the stamp is called
 * and coloured after it.
 */
function stampChanges(markup: Annotation, { stampStatus, color }: MarkupEdit, data: MarkupData): MarkupPatch {
  const stamp = stampStatus && markup.type === "stamp" && readDynamicStamp(markup.data);
  if (!stamp || !stampStatus) return {};
  const name = appStore.get().author;
  const changed = restatusStamp(
    stamp,
    stampStatus,
    { now: new Date(), locale: dateLocale(), name },
    definitionOf(stamp),
  );
  // The same object back means that the status brought no change, so author, names and date stay
  // too.
  if (changed === stamp) return {};
  const colours: { readonly [status: string]: string } = stampStatusColours;
  // Object.hasOwn keeps a status called like an inherited property from finding one. A colour
  // picked in the same edit goes before the colour of the status.
  const colour = Object.hasOwn(colours, stampStatus) && color === undefined ? colours[stampStatus] : null;
  // Subject and name follow the status only while they are the old status or one of the statuses
  // with a colour. A stamp that somebody gave a name of its own keeps it.
  const isCalledAfterStatus = (text: string | null) => text === stamp.status || Object.hasOwn(colours, text ?? "");
  return {
    author: name.trim() || null,
    ...(isCalledAfterStatus(markup.subject) && { subject: changed.status }),
    ...(isCalledAfterStatus(markup.name) && { name: changed.status }),
    data: { ...data, [DYNAMIC_STAMP_KEY]: changed },
    ...(colour && { colour: colourFromHex(colour) }),
  };
}

/** The text of a measurement is its label: what a person writes on it is a comment. */
function labelData(markup: Annotation, { layer, contents }: MarkupEdit): MarkupData {
  // Counterpart of takesText in penAndTextChanges: the same carriesLabel test sends contents
  // either there or here, never to both.
  return {
    ...(layer !== undefined && { [MARKUP_DATA_KEYS.layer]: layer }),
    ...(contents !== undefined && carriesLabel(markup) && { [MARKUP_DATA_KEYS.comment]: contents }),
  };
}

function reviewData({ id, data }: Annotation, { status }: MarkupEdit, recorded: Set<string>): MarkupData {
  // Setting the status a markup already has adds no entry to its history.
  if (status === undefined || status === readReviewStatus(data[MARKUP_DATA_KEYS.status])) return {};
  const author = appStore.get().author.slice(0, MARKUP_LIMITS.author);
  const change: StatusChange = { status, author, date: new Date().toISOString() };
  // The key is made from the same change that is stored below, with the author already cut to
  // length, so the two agree.
  recorded.add(statusHistoryKey(id, change));
  const earlier = readStatusHistory(data[MARKUP_DATA_KEYS.history]);
  return { [MARKUP_DATA_KEYS.status]: status, [MARKUP_DATA_KEYS.history]: storedHistory([...earlier, change]) };
}
