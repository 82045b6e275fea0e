// Other programs tell what somebody decided about a markup by a hidden note that answers it. Here it stands on the markup.
import { makeElement, type XmlElement } from "@quorvel/core/guardedXml";
import { type Annotation, type NoteMarkup, REVIEW_STATUS_NAMES, REVIEW_STATUSES } from "../model/markupRecord";
import { makeReply } from "../model/operations/createAndUpdate";
import { byDecisionDate, decisionsOn, type ReviewDecision, withDecisions } from "../model/reviewData";
import { formatPdfDate } from "./elements/dates";

/** The notes for all that people decided about a markup. */
export function reviewNotes(markup: Annotation): NoteMarkup[] {
  if (markup.inReplyTo !== null) return [];
  return decisionsOn(markup).map(({ status, author, date }, index) => {
    const state = REVIEW_STATUS_NAMES[status];
    const note = makeReply(markup, { contents: `${state} set by ${author}`, author });
    const time = date ?? markup.modifiedAt;
    return {
      ...note,
      id: `${markup.id}-review-state${index > 0 ? `-${index + 1}` : ""}`,
      icon: "Note",
      state,
      stateModel: "Review",
      flags: { ...note.flags, hidden: true },
      createdAt: time,
      modifiedAt: time,
    };
  });
}

/** Elements that tell what people decided about markups, by their ids. `withNotedDecisions` takes them in. */
export function decisionElements(decisions: ReadonlyMap<string, readonly ReviewDecision[]>): XmlElement[] {
  return Array.from(decisions, ([id, about]) =>
    about.map(({ status, author, date }, index) =>
      makeElement("text", [
        ["page", 0],
        ["name", `${id}-review-state-${index + 1}`],
        ["inreplyto", id],
        ["title", author],
        ["date", date === null ? null : formatPdfDate(date)],
        ["statemodel", "Review"],
        ["state", REVIEW_STATUS_NAMES[status]],
      ]),
    ),
  ).flat();
}

/**
 * Markups from a text with what the review notes among them tell, in place of these notes. They may be about markups that
 * the drawing has already: those are given, too.
 */
export function withNotedDecisions(
  markups: readonly Annotation[],
  inDrawing: (id: string) => Annotation | undefined = () => undefined,
): readonly Annotation[] {
  const notes = new Map(markups.filter(isReviewNote).map((note) => [note.id, note]));
  if (notes.size === 0) return markups;
  const others = new Map(markups.filter(({ id }) => !notes.has(id)).map((markup) => [markup.id, markup]));
  const decisions = new Map<string, ReviewDecision[]>();
  for (const note of notes.values()) {
    const id = subjectOf(note, notes);
    const subject = id === null ? undefined : (others.get(id) ?? inDrawing(id));
    if (subject) decisions.set(subject.id, [...(decisions.get(subject.id) ?? []), decisionIn(note)]);
    // Whoever has the markup that it is about can still tell.
    else others.set(note.id, note);
  }
  for (const [id, about] of decisions) {
    const subject = others.get(id) ?? inDrawing(id)!;
    const data = withDecisions(subject.data, about.sort(byDecisionDate));
    if (data !== subject.data) others.set(id, { ...subject, data });
  }
  return [...others.values()].map((markup) => {
    const note = notes.get(markup.inReplyTo ?? "");
    return note && !others.has(note.id) ? { ...markup, inReplyTo: subjectOf(note, notes) } : markup;
  });
}

function isReviewNote(markup: Annotation): markup is NoteMarkup {
  return markup.type === "text" && markup.inReplyTo !== null && markup.stateModel === "Review" && !!statusIn(markup);
}

function statusIn({ state }: NoteMarkup) {
  return REVIEW_STATUSES.find((status) => REVIEW_STATUS_NAMES[status].toLowerCase() === state?.toLowerCase());
}

function decisionIn(note: NoteMarkup): ReviewDecision {
  return { status: statusIn(note) ?? "open", author: note.author ?? "", date: note.modifiedAt };
}

/** A further state of a markup answers the note of the state before it. Null where notes answer one another in a ring. */
function subjectOf(note: NoteMarkup, notes: ReadonlyMap<string, NoteMarkup>): string | null {
  const passed = new Set([note.id]);
  let id = note.inReplyTo;
  for (let next = notes.get(id ?? ""); next; next = notes.get(id ?? "")) {
    if (passed.has(next.id)) return null;
    passed.add(next.id);
    id = next.inReplyTo;
  }
  return id;
}
