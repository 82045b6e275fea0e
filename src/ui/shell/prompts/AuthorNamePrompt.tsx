/*
 * Shows a small form for the author's name and puts the answer onto what was marked up without
 * one. The form comes by itself only until it was answered once, while a request from elsewhere
 * brings it at any time. Both ways end in the same completion, which remembers that the question
 * was put, names the markups if there is a name, and then answers whoever waits.
 */
import "./prompts.css";
import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import { setAuthorName } from "@app/commands/markup-and-view/markups";
import { showsDrawing } from "@app/model/hub/routes";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { answerAuthorName, hasAuthorName, useIsNameRequested } from "@app/state/authorName";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { useHubStore } from "@app/state/hubStore";
import { useStore } from "@app/state/useStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { Button } from "@app/widgets/button/Button";
import { classNames } from "@app/widgets/classNames";
import { Form } from "@app/widgets/field/Form";
import { Icon } from "@app/widgets/Icon";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import { isModalOpen } from "@app/widgets/view-aids/dialogFocus";
import { useEffect, useId, useRef, useState } from "react";
import { MESSAGE_KEY } from "../accessibility/skipLink";
import { namePromptPlace, useSurroundings } from "./promptPlaces";
import {
  cleanAuthorName,
  hasUnnamedMarkups,
  MAX_NAME_LENGTH,
  nameDecisionsIn,
  nameMarkupsIn,
  nameWasAsked,
  unnamedIn,
  unnamedMarkIds,
  unnamedMarkupIds,
} from "./unnamedMarkups";

/** Asks people once for their name, when they start to mark up without one, and whenever something can't do without. */
export function AuthorNamePrompt() {
  // Kept as state beside the stored flag, because setting the flag alone would not render this
  // again.
  const [wasAsked, setWasAsked] = useState(nameWasAsked.get);
  const isRequested = useIsNameRequested();
  const isNameless = useAppStore(({ author }) => !hasAuthorName(author));
  // Once the question was answered this is false without a look at the markups.
  const hasMarkups = useAppStore(
    ({ doc, markups }) => !wasAsked && doc.phase === "ready" && hasUnnamedMarkups(markups),
  );
  const hasMarks = useStore(pageEditStore, ({ marks }) => !wasAsked && unnamedMarkIds(marks).length > 0);
  const isDrawingShown = useHubStore(({ route }) => showsDrawing(route));
  // A request passes over all other conditions. Without one, the name must be missing, something
  // unnamed must exist and a drawing must be in view.
  if (!isRequested && !(isNameless && (hasMarkups || hasMarks) && isDrawingShown)) return null;
  // An empty name is an answer, too: nothing is renamed, but the form doesn't come by itself
  // again, and those who wait go on. They are answered last, when the markups already have their
  // name.
  const complete = (name: string) => {
    nameWasAsked.set(true);
    setWasAsked(true);
    if (name) takeName(name);
    answerAuthorName(name);
  };
  return <NamePromptForm isAwaited={isRequested} onComplete={complete} />;
}

/**
 * The name is set outside the `try`, so it stays the author's name even if the markups can't be
 * changed.
 */
function takeName(author: string): void {
  setAuthorName(author);
  const front = frontDrawing();
  // A set, because a markup of the front drawing can be found both in the app's rows and in the
  // drawing itself.
  const ids = new Set([
    ...unnamedMarkupIds(appStore.get().markups),
    ...unnamedMarkIds(pageEditStore.get().marks),
    ...(front ? unnamedIn(front).map(({ id }) => id) : []),
  ]);
  try {
    // Without ids the engine isn't called, yet decisions and the other tabs still get the name.
    // The front drawing is left out of the loop, as it has been dealt with. Whatever throws skips
    // the rest and the message of success.
    if (ids.size > 0) engineFor(front).updateMarkups([...ids], { author });
    if (front) nameDecisionsIn(front, author);
    for (const { drawing } of viewerStore.get().tabs.tabs) if (drawing !== front) nameMarkupsIn(drawing, author);
    showToast(`Markups are now by ${author}.`);
  } catch (error) {
    reportEngineFailure("Naming your markups", error);
  }
}

/** From a dialog nobody gets there. */
function tellOfPrompt(): void {
  announceLive(`Your name on markups: ${MESSAGE_KEY}.`, () => !isModalOpen());
}

interface NamePromptFormProps {
  /** Something that the person has just started can't go on without the answer. */
  readonly isAwaited?: boolean;
  /** Gets the name, or an empty text from those who would rather not say. */
  readonly onComplete: (name: string) => void;
}

function NamePromptForm({ isAwaited = false, onComplete }: NamePromptFormProps) {
  const field = useRef<HTMLInputElement>(null);
  // Runs again if a request comes while the form is already open, and moves the focus into the
  // field then. A form that came by itself leaves the focus where it is and is only announced.
  useEffect(() => {
    if (isAwaited) field.current?.focus();
    else queueMicrotask(tellOfPrompt); // the markup comes first
  }, [isAwaited]);
  const [typed, setTyped] = useState("");
  const fieldId = useId();
  const { bar, window } = useSurroundings();
  const place = namePromptPlace(bar, window);
  const name = cleanAuthorName(typed);
  return (
    <Form
      aria-label="Your name on markups"
      className={classNames("name-prompt", place.top === undefined && "pop")}
      style={{ ...place }}
      onSubmit={() => {
        // A text of nothing but spaces is no refusal: the form stays until there is a name, or
        // until Escape or "Not now" gives the empty answer.
        if (name) onComplete(name);
      }}
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        // Keeps this Escape from handlers further up, which could take it as meant for them.
        event.stopPropagation();
        onComplete("");
      }}
    >
      <Icon name="person" />
      <label htmlFor={fieldId}>Your name on markups</label>
      <input
        ref={field}
        id={fieldId}
        className="input small"
        maxLength={MAX_NAME_LENGTH}
        placeholder="Name"
        autoComplete="name"
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
      />
      <Button submits disabled={!name}>
        Save
      </Button>
      <button
        type="button"
        className="tbtn small"
        aria-label="Not now"
        title="Not now (set it later in Settings)"
        onClick={() => onComplete("")}
      >
        <Icon name="close" />
      </button>
    </Form>
  );
}
