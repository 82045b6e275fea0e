/*
 * Lets a person choose a theme, recolour the set on screen, save the result under a name, and move
 * themes to and from files. Edits go out through the theme change functions and come back as new
 * preferences, from which changes and derived colours are worked out at each render. Only the
 * picked colour and the last message are kept here. That one message line serves saving, renaming,
 * deleting and files alike.
 */
import "./appearance.css";
import { keepFile } from "@app/drawings/exporting/downloads";
import { contrastWarnings, derivedTokens } from "@app/state/theme/derivedColours";
import {
  exportThemeFile,
  importThemeFile,
  rememberRecentColour,
  resetThemeColours,
  saveAsTheme,
  setThemeColour,
  themeColoursFor,
} from "@app/state/theme/themeChanges";
import { useTheme } from "@app/state/theme/useTheme";
import { Button } from "@app/widgets/button/Button";
import { ColourPicker } from "@app/widgets/colour-picker/ColourPicker";
import { Icon } from "@app/widgets/Icon";
import { messageOf } from "@quorvel/core/messageOf";
import { BASE_TOKENS, type ColourMap, type ThemeName, type TokenKey } from "@quorvel/core/theme/colours";
import { activeSaved } from "@quorvel/core/theme/prefs";
import { MAX_THEME_NAME } from "@quorvel/core/theme/themeName";
import { useState } from "react";
import { MessageLine, NewNameForm, type SettingsMessage, TextFileButton } from "../settingsControls";
import { ColourRow } from "./ColourRow";
import { type ColourInfo, FURTHER_COLOURS, hintOf, MAIN_COLOURS } from "./colourCatalogue";
import { SavedThemeActions } from "./SavedThemeActions";
import { ThemeCards } from "./ThemeCards";

/**
 * 16 × 1024 bytes, the same limit as the 16 KB named in the message for a file that is too large;
 * change both together.
 */
const MAX_THEME_FILE_BYTES = 16_384;

/**
 * The picker looks up its label here and takes for granted that it finds one, so every colour that
 * a row can pick, and the one picked at the start, must be in this list.
 */
const ALL_COLOURS: readonly ColourInfo[] = [...MAIN_COLOURS, ...FURTHER_COLOURS.flatMap(({ colours }) => colours)];

/** Chooses a theme, changes the colours of the set on screen, and keeps them as themes of one's own. */
export function ThemeColours() {
  const { prefs, name: set } = useTheme();
  // Kept as a key and not as a colour, so when the set on screen changes the picker shows the same
  // key with the other set's value.
  const [picked, setPicked] = useState<TokenKey>("accent");
  const [message, setMessage] = useState<SettingsMessage | null>(null);
  // Holds only what the person changed: a missing key means the colour was left alone. The derived
  // values below are what rows and picker display.
  const changes = themeColoursFor(prefs, set);
  const { values, followed } = derivedTokens(set, changes);
  // Its id is the key of the rename and delete buttons, so switching to another saved theme drops
  // a half-finished rename instead of carrying it over.
  const ownTheme = activeSaved(prefs);
  const isUnchanged = Object.keys(changes).length === 0;

  // Returns whether the theme was saved, for the name form; the reason for a refusal goes to the
  // message line.
  const save = (name: string) => {
    const refusal = saveAsTheme(name);
    setMessage(
      refusal ? { text: refusal, isError: true } : { text: `Saved "${name.trim()}". It is now in your themes.` },
    );
    return !refusal;
  };
  // Draws main and further colours alike. A colour that merely follows its main colour can have a
  // new value here and still count as unchanged, so its reset stays disabled.
  const rowOf = ({ key, label, hint }: ColourInfo) => (
    <ColourRow
      key={key}
      label={label}
      hint={hint}
      value={values[key]}
      shipped={BASE_TOKENS[set][key]}
      set={set}
      isChanged={changes[key] !== undefined}
      isPicked={key === picked}
      onPick={() => setPicked(key)}
      onChange={(colour) => changeColour(set, key, colour)}
    />
  );
  return (
    <>
      <fieldset>
        <legend>Theme</legend>
        <ThemeCards />
        {ownTheme && <SavedThemeActions key={ownTheme.id} theme={ownTheme} onSay={setMessage} />}
      </fieldset>

      <fieldset>
        <legend>Colours</legend>
        <div className="colour-row-list">{MAIN_COLOURS.map(rowOf)}</div>
        <ColourPicker
          label={ALL_COLOURS.find(({ key }) => key === picked)!.label}
          value={values[picked]}
          recent={prefs.recent}
          onPreview={(colour) => setThemeColour(set, picked, colour, false)}
          onCommit={(colour) => changeColour(set, picked, colour)}
        />
        <ContrastWarnings set={set} changes={changes} />
        <div className="buttons">
          <NewNameForm
            aria-label="Theme name"
            placeholder="Name this theme"
            maxLength={MAX_THEME_NAME}
            action="Save as theme"
            onSave={save}
          />
          <Button disabled={isUnchanged} onClick={() => resetThemeColours(set)}>
            Reset to preset
          </Button>
        </div>
        <MessageLine message={message} />
      </fieldset>

      <details className="more-colours">
        <summary>More colours</summary>
        <p className="quiet">
          Each one follows its main colour until you change it. Drawings stay white; markup colours are set separately.
        </p>
        {FURTHER_COLOURS.map(({ name, colours }) => (
          <fieldset key={name}>
            <legend>{name}</legend>
            {colours.map((colour) => rowOf({ ...colour, hint: hintOf(colour, followed.has(colour.key)) }))}
          </fieldset>
        ))}
        <div className="buttons">
          <Button disabled={isUnchanged} onClick={() => resetThemeColours(set)}>
            {`Reset all ${set} colours`}
          </Button>
        </div>
      </details>

      <ThemeFiles onSay={setMessage} />
    </>
  );
}

/**
 * For finished choices, from a row or from the picker. Previews call the setter themselves with
 * false and skip this, so the colours passed while dragging don't fill the recent ones.
 */
function changeColour(set: ThemeName, key: TokenKey, colour: string | null): void {
  setThemeColour(set, key, colour);
  // Null puts the shipped colour back and is no colour to remember.
  if (colour !== null) rememberRecentColour(colour);
}

function ContrastWarnings({ set, changes }: { readonly set: ThemeName; readonly changes: ColourMap }) {
  // Worked out from the same changes as the rows. The warnings only inform: nothing here holds a
  // colour back. Their text is also the list key, so two warnings must not read the same.
  const warnings = contrastWarnings(set, changes);
  if (warnings.length === 0) return null;
  return (
    <div role="status">
      <ul aria-label="Contrast warnings" className="contrast-warnings">
        {warnings.map(({ message }) => (
          <li key={message} className="notice warn">
            <Icon name="warning" />
            <span>{message} You can keep it.</span>
          </li>
        ))}
      </ul>
    </div>
  );
}

/**
 * Exports and imports themes as files. Success and failure both go to the shared message line,
 * where each new message replaces the one before.
 */
function ThemeFiles({ onSay }: { readonly onSay: (message: SettingsMessage) => void }) {
  const sayError = (text: string) => onSay({ text, isError: true });
  const exportTheme = async () => {
    const { fileName, text } = exportThemeFile();
    try {
      const kept = await keepFile(text, fileName, "application/json", null);
      // Nothing is said when no file was kept. The name told is that of the kept file, not the one
      // suggested for it.
      if (kept) onSay({ text: `Exported to ${kept.name}.` });
    } catch (error) {
      sayError(`Exporting the theme failed: ${messageOf(error)}`);
    }
  };
  const importTheme = (text: string) => {
    const read = importThemeFile(text);
    // A refused import comes back as a value with an error in it and is not thrown; testing for
    // that key also tells the compiler that the other case has a name.
    if ("error" in read) sayError(read.error);
    else onSay({ text: `Imported "${read.name}". It is now on screen and in your themes.` });
  };
  return (
    <div className="buttons">
      <Button icon="download" onClick={() => void exportTheme()}>
        Export theme
      </Button>
      <TextFileButton
        word="Import theme"
        icon="upload"
        fileLabel="Theme file"
        maxBytes={MAX_THEME_FILE_BYTES}
        tooLarge="This theme file is too big (a theme file is at most 16 KB)."
        onText={importTheme}
        onError={sayError}
      />
    </div>
  );
}
