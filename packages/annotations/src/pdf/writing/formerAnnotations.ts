import { PDFDict, type PDFDocument, PDFName, type PDFObject, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import type { Annotation, ReviewStatus } from "../../model/markupRecord";
import type { ReviewDecision } from "../../model/reviewData";
import { OWN_APPEARANCE_KEY } from "../ownKeys";
import { nameEntry, numberEntry } from "../page-measures/readEntries";
import { isUnedited } from "../reading/editedElsewhere";
import { keptAppearanceOf } from "../reading/keptAppearance";
import { type MarkupEntry, ReplyTargets, SETTLED_ELEMENT } from "../reading/markupEntries";
import { decidedBy, decisionIn, decisionsAbout } from "../reading/reviewStatuses";
import { pdfNames, TELLING_KEYS } from "../reading/writtenState";
import type { Entries } from "../writtenEntries";
import { ownEntries } from "./markupEntries";
import { sameValues } from "./objectGraph";
import { type KeptPicture, noteIcon, stampPicture } from "./stampPicture";

/** What is written anew with a markup, or belongs to the look that it had. */
const REPLACED_KEYS = pdfNames(
  "Type NM M CreationDate OC AP AS ca Path TextColor FontSize Popup IRT RT State StateModel",
);
const PAGE_KEYS = pdfNames("P StructParent");
const PRIVATE_KEY = /^\/(?:Quorvel|QV)/;

/**
 * Which review notes of a markup stay: all while they tell its status, none when it is gone, and else all but what one
 * person had decided before.
 */
export type StayingNotes = "all" | "none" | { readonly exceptBy: string };

export interface ReviewNoteRules {
  /** Told the status that the notes of a markup give it. */
  staying(reviewed: MarkupEntry, told: ReviewStatus): StayingNotes;
  /** Whether a note tells what was decided here and undone since. */
  isUndone(note: MarkupEntry, reviewed: MarkupEntry): boolean;
}

/** The annotations that a file had before its markups are written into it. */
export class FormerAnnotations {
  readonly #byId: ReadonlyMap<string, MarkupEntry>;
  readonly #replaced = new Set<PDFDict>();
  /** Those of them that keep the window in which other programs show their text. */
  readonly #keepingPopup = new Set<PDFDict>();
  /** The review notes that stay, with their pages. */
  readonly #notes = new Map<PDFDict, number>();
  /** Markups whose status they tell, and markups of which they tell another one. */
  readonly #told = new Set<string>();
  readonly #toldOtherwise = new Set<string>();
  /** What the review notes that stay tell, by the ids of the markups. */
  readonly #decisions = new Map<string, ReviewDecision[]>();
  readonly #takenRefs = new Set<PDFRef>();

  constructor(
    private readonly document: PDFDocument,
    entries: readonly MarkupEntry[],
    isReplaced: (entry: MarkupEntry) => boolean,
    notes: ReviewNoteRules,
    private readonly isUntouched: (entry: MarkupEntry) => boolean = () => false,
    isStillThere: (entry: MarkupEntry) => boolean = () => false,
  ) {
    this.#byId = new Map(entries.map((entry) => [entry.id, entry]));
    const replies = new ReplyTargets(entries);
    const answered = new Set(entries.map((entry) => replies.reviewedBy(entry) && replies.parentOf(entry)));
    const isUndone = (entry: MarkupEntry) => {
      const reviewed = replies.reviewedBy(entry);
      return reviewed !== null && !answered.has(entry) && notes.isUndone(entry, reviewed);
    };
    const undone = new Set(entries.filter(isUndone));
    const standing = undone.size > 0 ? entries.filter((entry) => !undone.has(entry)) : entries;
    const decisions = decisionsAbout(standing, replies);
    const stayingNotesOf = (reviewed: MarkupEntry) =>
      notes.staying(reviewed, decisions.get(reviewed.id)?.at(-1)?.status ?? "open");
    const stays = (entry: MarkupEntry, staying: StayingNotes) =>
      typeof staying === "string"
        ? staying === "all"
        : decisionIn(entry)?.author !== staying.exceptBy || answered.has(entry);
    for (const entry of entries) {
      const reviewed = replies.reviewedBy(entry);
      // On a further page that shares its annotations, the markup gets a new annotation, and with it a new note.
      const isFree = !this.#notes.has(entry.annotation) && !undone.has(entry);
      const staying = reviewed && stayingNotesOf(reviewed);
      if (reviewed && isFree && staying && stays(entry, staying)) {
        this.#notes.set(entry.annotation, entry.page);
        const decision = decisionIn(entry);
        for (const about of decidedBy(entry, replies)) {
          const { id } = about;
          const isTold = stayingNotesOf(about) === "all";
          (isTold ? this.#told : this.#toldOtherwise).add(id);
          if (decision) this.#decisions.set(id, [...(this.#decisions.get(id) ?? []), decision]);
        }
      } else if (!isUntouched(entry) && isReplaced(reviewed ?? entry)) {
        this.#replaced.add(entry.annotation);
        // A window refers to the object of its markup, which the new annotation takes over.
        if (!reviewed && entry.ref && isStillThere(entry)) this.#keepingPopup.add(entry.annotation);
      }
    }
  }

  /** What stays of a page's list, given as it is stored: all but the markups that are replaced, and the popups of deleted ones. */
  staying(stored: readonly PDFObject[], page: number): PDFObject[] {
    const { context } = this.document;
    return stored.filter((entry) => {
      const annotation = context.lookup(entry);
      if (!(annotation instanceof PDFDict)) return true;
      const isPopup = nameEntry(annotation, "Subtype") === "Popup";
      const subject = isPopup ? annotation.lookup(PDFName.of("Parent")) : annotation;
      const notePage = this.#notes.get(annotation);
      if (notePage !== undefined) return notePage === page;
      if (!(subject instanceof PDFDict && this.#replaced.has(subject))) return true;
      return isPopup && this.#keepingPopup.has(subject);
    });
  }

  /** The window in which other programs show the text of a markup. */
  popup(id: string): PDFObject | undefined {
    const annotation = this.get(id);
    return annotation && this.#keepingPopup.has(annotation) ? annotation.get(PDFName.of("Popup")) : undefined;
  }

  /** The file has notes that still tell the status of a markup, with who set it and when. */
  tellsStatus(id: string): boolean {
    return this.#told.has(id);
  }

  /** Files know no parts of a second. */
  tellsDecision(id: string, { author, status, date }: ReviewDecision): boolean {
    const isSameTime = (told: number | null) => told === date || Math.abs((told ?? 0) - (date ?? 0)) < 1000;
    const told = this.#decisions.get(id) ?? [];
    return told.some((one) => one.author === author && one.status === status && isSameTime(one.date));
  }

  /** Somebody decided otherwise before. */
  hasOtherDecisions(id: string): boolean {
    return this.#toldOtherwise.has(id);
  }

  /** The entry of a markup that stays as another program wrote it. */
  untouched(id: string): MarkupEntry | null {
    const entry = this.#byId.get(id);
    return entry && this.isUntouched(entry) ? entry : null;
  }

  /** What a page's list has of a markup; null when it was on another page. */
  storedOn(page: number, id: string): PDFObject | null {
    const entry = this.#byId.get(id);
    return entry?.page === page ? (entry.ref ?? entry.annotation) : null;
  }

  get(id: string): PDFDict | undefined {
    return this.#byId.get(id)?.annotation;
  }

  /** What other programs keep on a markup, of which this one knows nothing. */
  unknownEntries({ id, page }: Annotation): [PDFName, PDFObject][] {
    const former = this.#byId.get(id);
    const entries = former?.annotation.entries() ?? [];
    const isMoved = former?.page !== page;
    const isReplaced = (key: PDFName) =>
      TELLING_KEYS.has(key) || REPLACED_KEYS.has(key) || PRIVATE_KEY.test(`${key}`) || (isMoved && PAGE_KEYS.has(key));
    return entries.filter(([key]) => !isReplaced(key));
  }

  /** The annotation of a markup that is known to be right already, though it wasn't read. */
  settled(id: string): PDFDict | null {
    const former = this.#byId.get(id);
    return former?.own?.name === SETTLED_ELEMENT ? former.annotation : null;
  }

  /** Whether the annotation of a markup is left as it is without another look at it. */
  stays(id: string): boolean {
    return this.settled(id) !== null || this.untouched(id) !== null;
  }

  /** Whether an annotation was written for the very same markup with the same look, so that it needn't be drawn again. */
  shows(markup: Annotation, look: Entries): boolean {
    const former = this.#byId.get(markup.id);
    if (!former?.annotation.has(PDFName.of("AP")) || former.annotation.has(PDFName.of(OWN_APPEARANCE_KEY)))
      return false;
    const expected = this.document.context.obj({ ...ownEntries(markup), ...look }).entries();
    return expected.every(([key, value]) => sameValues(former.annotation.get(key), value)) && isUnedited(former);
  }

  /** The annotation that a markup was read from and whose appearance it can keep. */
  withOwnLook({ id, page }: Annotation): PDFDict | null {
    const entry = this.#byId.get(id);
    return entry?.page === page && keptAppearanceOf(entry, true) ? entry.annotation : null;
  }

  /** What another program has put on a stamp, or the icon that it gave a note: no other entry tells them. */
  picture(markup: Annotation): KeptPicture | null {
    const entry = this.#byId.get(markup.id);
    if (!entry) return null;
    if (markup.type === "text") return noteIcon(entry, markup);
    const isPictured = markup.type === "stamp" && !markup.image && keptAppearanceOf(entry, true);
    return isPictured ? stampPicture(entry.annotation, markup) : null;
  }

  flags(id: string): number | null {
    const annotation = this.get(id);
    return annotation ? (numberEntry(annotation, "F") ?? 0) : null;
  }

  layer(id: string): PDFObject | undefined {
    return this.get(id)?.get(PDFName.of("OC"));
  }

  /** The object of an annotation that stays as it is, for those that answer it. */
  stayingRef(id: string): PDFRef | undefined {
    const entry = this.#byId.get(id);
    return entry?.ref && !this.#replaced.has(entry.annotation) ? entry.ref : undefined;
  }

  /** The object of a replaced annotation, so that whatever refers to it finds the new one; each is given once. */
  takeRef(id: string): PDFRef | null {
    const entry = this.#byId.get(id);
    if (!entry?.ref || !this.#replaced.has(entry.annotation) || this.#takenRefs.has(entry.ref)) return null;
    this.#takenRefs.add(entry.ref);
    return entry.ref;
  }
}
