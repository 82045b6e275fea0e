/*
 * Walks through misspelt words one at a time and lets people replace, add, ignore or skip each. A
 * search starts at a place, which is an item id with an offset, and ends with a found word, with
 * nothing more, or with a failure. Every button that settles a word starts the next search behind
 * it. Searches are asynchronous and numbered, so that only the latest may change the state. The
 * items are read afresh for each search, since the drawing may change while the dialog is open.
 */
import "./editor.css";
import { selectMarkups } from "@app/commands/markup-and-view/markups";
import { selectFields } from "@app/forms/design/designStore";
import { addSpellWord, ignoreSpellWord, setSpellLanguage, spellSuggestions } from "@app/spell/checker/checker";
import { type SpellLanguage, spellLanguage } from "@app/spell/checker/stored";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Choice, type FieldChoice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Empty, Notice, Progress } from "@app/widgets/notices";
import { messageOf } from "@quorvel/core/messageOf";
import { useEffect, useEffectEvent, useId, useRef, useState } from "react";
import {
  FIRST_PLACE,
  findMisspelt,
  type MisspeltWord,
  type SpellItem,
  type SpellPlace,
  spellItems,
  storeItems,
  withWordReplaced,
  withWordReplacedAll,
} from "./spellCheck";
import { openSpellingDialog } from "./spellingDialog";

const LANGUAGES: readonly FieldChoice<SpellLanguage>[] = [
  { value: "en-GB", label: "English UK" },
  { value: "en-US", label: "English US" },
];
/**
 * Also applied when the word is stored, since maxLength limits typing but not a suggestion put in
 * by a click.
 */
const LONGEST_WORD = 48;

interface FoundWord extends MisspeltWord {
  readonly suggestions: readonly string[];
}

interface Search {
  readonly isLooking: boolean;
  /** While the next word is looked for, the last one; null before the first and after the last. */
  readonly found: FoundWord | null;
  /** Why there is nothing to look in. */
  readonly failure: string | null;
}

const close = () => openSpellingDialog(false);

/** Goes through the misspelt words of the whole drawing, one by one. */
export function SpellCheckDialog() {
  const [language, setLanguage] = useState(spellLanguage);
  const [{ isLooking, found, failure }, setSearch] = useState<Search>({ isLooking: true, found: null, failure: null });
  const [replacement, setReplacement] = useState("");
  const [isRefused, setIsRefused] = useState(false);
  // Number of the latest search. An answer that carries an older number is dropped.
  const lastSearch = useRef(0);
  const formId = useId();

  const search = async (place: SpellPlace) => {
    const current = ++lastSearch.current;
    const isOvertaken = () => current !== lastSearch.current;
    setIsRefused(false);
    // The last found word stays in the state, so the form and its focus remain while the next one
    // is looked for.
    setSearch((before) => ({ ...before, isLooking: true, failure: null }));
    try {
      const next = await findMisspelt(spellItems(), place);
      // Asking for suggestions is a second wait, so being overtaken is checked before it and again
      // after it.
      const suggestions = next && !isOvertaken() ? await spellSuggestions(next.word) : [];
      if (isOvertaken()) return;
      if (next) showItem(next.item);
      // The best guess is filled in first. Without suggestions the word itself stands there, ready
      // to be edited.
      setReplacement(suggestions[0] ?? next?.word ?? "");
      setSearch({ isLooking: false, found: next && { ...next, suggestions }, failure: null });
    } catch (error) {
      // A failure of an overtaken search must not replace the result of the newer one.
      if (isOvertaken()) return;
      setSearch({ isLooking: false, found: null, failure: messageOf(error) });
    }
  };
  // An effect event lets the mount effect call the search without naming it as a dependency, so it
  // isn't started again at each render.
  const begin = useEffectEvent(() => void search(FIRST_PLACE));
  useEffect(() => {
    begin();
    return () => {
      // Makes a search that is still running count as overtaken, so that it selects nothing after
      // the dialog has closed.
      lastSearch.current++;
    };
  }, []);

  /** Loads the dictionary anew, even that of the same language. */
  const beginWith = (chosen: SpellLanguage) => {
    setLanguage(chosen);
    setSpellLanguage(chosen);
    // Back to the beginning, because words already passed may be misspelt in the chosen language.
    void search(FIRST_PLACE);
  };
  // The word is settled before the search starts, so that the search already meets the new state.
  // It goes on at the end of the word: one found from 10 to 15 continues at 15.
  const goOn = (settle: (word: string) => void) => {
    if (!found || isLooking) return;
    settle(found.word);
    void search({ id: found.item.id, offset: found.end });
  };
  // Puts the typed word in place of this one or of all its occurrences. Nothing happens while a
  // search runs or if the field is blank.
  const correct = (isEverywhere: boolean) => {
    const typed = replacement.trim().slice(0, LONGEST_WORD);
    if (!found || isLooking || !typed) return;
    const { item, word, start } = found;
    const items = spellItems();
    // Others may have changed the text under the dialog: then its words are looked for again.
    const isSame = items.some(({ id, text }) => id === item.id && text === item.text);
    const changed = isEverywhere ? withWordReplacedAll(items, word, typed) : [withWordReplaced(item, found, typed)];
    // Storing is tried only if the text is unchanged and the new word differs. If it is refused,
    // the dialog stays at this word; in the other cases it goes on.
    if (isSame && typed !== word && !storeItems(changed)) setIsRefused(true);
    else void search({ id: item.id, offset: isSame && !isEverywhere ? start + typed.length : 0 });
  };

  const isBlank = replacement.trim() === "";
  return (
    <DialogShell
      title="Check spelling"
      onClose={close}
      footer={
        found ? (
          <>
            <Button onClick={() => goOn(() => {})}>Next</Button>
            <Button onClick={() => goOn(addSpellWord)}>Add</Button>
            <Button onClick={() => goOn(ignoreSpellWord)}>Ignore</Button>
            <Button disabled={isBlank} onClick={() => correct(true)}>
              Change all
            </Button>
            <button type="submit" form={formId} className="btn primary" disabled={isBlank}>
              Change
            </button>
          </>
        ) : (
          <Button ref={focusWhenShown} onClick={close}>
            Close
          </Button>
        )
      }
    >
      <Field label="Language">
        <Choice label="Language" value={language} choices={LANGUAGES} onChange={beginWith} />
      </Field>
      {found ? (
        <Form id={formId} className="spell-check" onSubmit={() => correct(false)}>
          <div className="context">
            {isLooking ? <Progress label="Checking..." /> : <WordInContext found={found} />}
          </div>
          {isRefused && <Notice tone="error" text="This text could not be changed. Go on with Next." />}
          <Field label="Change to">
            <input
              ref={focusWhenShown}
              className="input"
              autoComplete="off"
              spellCheck={false}
              maxLength={LONGEST_WORD}
              value={replacement}
              onChange={({ target }) => setReplacement(target.value)}
            />
          </Field>
          <Suggestions words={found.suggestions} chosen={replacement} onChoose={setReplacement} />
        </Form>
      ) : (
        <div className="spell-check">
          <Outcome isLooking={isLooking} failure={failure} onRetry={() => beginWith(language)} />
        </div>
      )}
    </DialogShell>
  );
}

/**
 * React calls a ref function again when its identity changes. This one is shared by all renders,
 * so it takes the focus when the element appears and not at each keystroke. It gets null when the
 * element goes.
 */
function focusWhenShown(element: HTMLElement | null): void {
  element?.focus();
}

/**
 * A markup is selected. An item without one clears the field selection and only brings its page
 * into view.
 */
function showItem({ markup, page }: SpellItem): void {
  if (markup) selectMarkups([markup], true);
  else {
    selectFields([]);
    callEngine("Showing the field", (adapter) => adapter.goTo(page));
  }
}

interface OutcomeProps {
  readonly isLooking: boolean;
  readonly failure: string | null;
  readonly onRetry: () => void;
}

/**
 * The failure comes first, and the last message is reached only when no search is running.
 */
function Outcome({ isLooking, failure, onRetry }: OutcomeProps) {
  if (failure) {
    const action = { label: "Try again", run: onRetry };
    return <Notice tone="error" text={`Checking the spelling failed: ${failure}.`} action={action} />;
  }
  if (isLooking) return <Empty text="Checking..." />;
  return <Empty text="No more misspelt words in comments, replies, text boxes and form fields." />;
}

/** How much of the text shows on either side of the word. */
const CONTEXT = 30;

/**
 * Offsets count within the item's text. With a word from 50 to 55 in a text of 100, the parts 20
 * to 50 and 55 to 85 show, with dots on both sides. A word at 30 has no dots before it, since
 * nothing is cut off there.
 */
function WordInContext({ found: { item, word, start, end } }: { readonly found: FoundWord }) {
  const { text } = item;
  return (
    <p role="status">
      {start > CONTEXT && "..."}
      {text.slice(Math.max(0, start - CONTEXT), start)}
      <mark>{word}</mark>
      {text.slice(end, end + CONTEXT)}
      {end + CONTEXT < text.length && "..."}
    </p>
  );
}

interface SuggestionsProps {
  readonly words: readonly string[];
  readonly chosen: string;
  readonly onChoose: (word: string) => void;
}

/**
 * The pressed chip follows the input, so typing something else releases it. Words serve as keys
 * and must therefore differ.
 */
function Suggestions({ words, chosen, onChoose }: SuggestionsProps) {
  if (words.length === 0) return <p className="quiet">No suggestions</p>;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields
    <div className="suggestions" role="group" aria-label="Suggestions">
      {words.map((word) => (
        <button key={word} type="button" className="chip" aria-pressed={word === chosen} onClick={() => onChoose(word)}>
          {word}
        </button>
      ))}
    </div>
  );
}
