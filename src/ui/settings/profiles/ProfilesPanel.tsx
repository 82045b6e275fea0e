/*
 * Draws the list of saved window layouts and carries out what is asked of it. Saving, renaming,
 * updating, copying and deleting are computed from the current book by functions of profileBook,
 * then go through one place that stores the result and picks the message. Import runs in steps:
 * the text is read, its names are compared with the book, and only when some are taken does a
 * question wait for an answer before the merge. Export turns profiles into text and reports once
 * the file has been handed over.
 */
import "./profiles.css";
import { keepFile } from "@app/drawings/exporting/downloads";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Question } from "@app/widgets/dialog-shell/Question";
import { NameField } from "@app/widgets/field/NameField";
import { Icon } from "@app/widgets/Icon";
import { useEscape } from "@app/widgets/popup/escape";
import { messageOf } from "@quorvel/core/messageOf";
import { useEffect, useRef, useState } from "react";
import { MessageLine, NewNameForm, type SettingsMessage, TextFileButton } from "../settingsControls";
import { MAX_PROFILE_NAME } from "./layout";
import {
  addProfile,
  type BookChange,
  DEFAULT_ID,
  deleteProfile,
  duplicateProfile,
  MAX_PROFILES,
  type MergeResult,
  mergeProfiles,
  profileCalled,
  renameProfile,
  updateProfile,
  type WorkspaceProfile,
} from "./profileBook";
import {
  MAX_FILE_SIZE,
  PROFILES_TOO_LARGE,
  type ProfilesInFile,
  profileFileName,
  profilesFileText,
  readProfilesFile,
} from "./profileFile";
import { profileStore, switchProfile, useLayoutModified, useProfiles } from "./profileStore";
import { currentLayout } from "./screenLayout";

const WHOLE_BOOK = "quorvel-profiles.json";
/**
 * For a change that took effect in memory but could not be stored: profileStore.keep replaces the
 * book first and only then tries to write it.
 */
const UNKEPT: SettingsMessage = {
  text: "This holds until you close the window: the browser has no room to keep it.",
  isError: true,
};

/** Arrangements of the window: saved, used, kept up to date, and exchanged as files. */
export function ProfilesPanel() {
  const { active, profiles } = useProfiles();
  const isModified = useLayoutModified();
  const [message, setMessage] = useState<SettingsMessage | null>(null);
  // The file whose names clash, held until the question is answered; null when no question is
  // open.
  const [clash, setClash] = useState<ProfilesInFile | null>(null);

  /** Keeps what a change made of the book, or tells why it made nothing. */
  const keep = ({ book, error }: BookChange, done?: string): boolean => {
    // The error comes first: a refused change brings back the old book, so there is nothing to
    // store. A change without a done text, such as a rename, clears the last message.
    if (error !== undefined) setMessage({ text: error, isError: true });
    else if (!profileStore.keep(book)) setMessage(UNKEPT);
    else setMessage(done ? { text: done } : null);
    // Still true when the browser had no room, because the change holds in this window and a
    // rename field may close.
    return error === undefined;
  };
  const merge = (file: ProfilesInFile, mode: "replace" | "keep") => {
    // Takes the book from the store at this moment, as it may have changed while the question
    // stood open.
    const result = mergeProfiles(profileStore.get(), file.entries, mode);
    const isKept = profileStore.keep(result.book);
    setClash(null);
    setMessage(isKept ? importMessage(result, file.skipped) : UNKEPT);
  };
  const load = (text: string) => {
    const file = readProfilesFile(text);
    if (!file.ok) return setMessage({ text: file.reason, isError: true });
    if (file.entries.length === 0) return setMessage({ text: nothingToImport(file.skipped), isError: true });
    // Without a clash there is nothing in the book to replace, so no question is needed. "keep"
    // still matters when the file itself repeats a name: the second one gets a number.
    if (clashingNames(file).length > 0) setClash(file);
    else merge(file, "keep");
  };
  return (
    <>
      <NewNameForm
        aria-label="Profile name"
        placeholder="Name this layout"
        maxLength={MAX_PROFILE_NAME}
        action="Save layout"
        onSave={(name) => {
          const change = addProfile(profileStore.get(), name, currentLayout());
          return keep(change, "Saved. It is now the active profile.");
        }}
      />
      <ul className="profiles" aria-label="Profiles">
        {profiles.map((profile) => (
          <ProfileRow
            key={profile.id}
            profile={profile}
            isActive={profile.id === active}
            isModified={isModified && profile.id === active}
            onUse={() => {
              setMessage(null);
              switchProfile(profile.id);
            }}
            onKeep={keep}
            onExport={() =>
              exportProfiles([profile], profileFileName(profile.name), () => `Exported "${profile.name}".`)
            }
          />
        ))}
      </ul>
      {clash && <ClashQuestion names={clashingNames(clash)} onMerge={(mode) => merge(clash, mode)} onCancel={cancel} />}
      <div>
        <div className="buttons">
          <Button icon="download" onClick={exportBook}>
            Export
          </Button>
          <TextFileButton
            word="Import"
            icon="upload"
            fileLabel="Profiles file"
            maxBytes={MAX_FILE_SIZE}
            tooLarge={PROFILES_TOO_LARGE}
            onStart={() => {
              // Drops a question about an earlier file, so that its answer can't merge that file
              // while a new one is being read.
              setClash(null);
              setMessage(null);
            }}
            onText={load}
            onError={(text) => setMessage({ text, isError: true })}
          />
        </div>
        <MessageLine message={message} />
      </div>
    </>
  );

  function cancel(): void {
    setClash(null);
  }
  function exportBook(): void {
    // The book starts with Default, so a single profile means that there is none of the person's
    // own. As profilesFileText leaves Default out, the file would hold no profiles.
    if (profiles.length < 2) {
      setMessage({ text: "Nothing to export yet. Save a profile first.", isError: true });
      return;
    }
    exportProfiles(profiles, WHOLE_BOOK, (fileName) => `Exported to ${fileName}.`);
  }
  /** Says what was done once the person has the file. */
  function exportProfiles(
    wanted: readonly WorkspaceProfile[],
    fileName: string,
    done: (fileName: string) => string,
  ): void {
    setMessage(null);
    // When keepFile gives nothing back, the message stays cleared, so no export is claimed.
    keepFile(profilesFileText(wanted), fileName, "application/json", null).then(
      (kept) => kept && setMessage({ text: done(kept.name) }),
      (error) => setMessage({ text: `Exporting failed: ${messageOf(error)}`, isError: true }),
    );
  }
}

/** The names of existing profiles that a file has, too. */
function clashingNames({ entries }: ProfilesInFile): string[] {
  const book = profileStore.get();
  // Names come back as the book spells them, once per profile. With "Plan" in the book, a file
  // holding "plan" and "PLAN" gives just "Plan", and the question speaks of one name.
  return [...new Set(entries.flatMap(({ name }) => profileCalled(book, name)?.name ?? []))];
}

function nothingToImport(skipped: number): string {
  return skipped > 0 ? `Nothing to import: ${skipped} had a bad value.` : "That file has no profiles.";
}

function importMessage({ added, replaced, leftOut }: MergeResult, skipped: number): SettingsMessage {
  const count = added + replaced;
  const text = [
    `Imported ${count} ${count === 1 ? "profile" : "profiles"}.`,
    skipped > 0 && `Skipped ${skipped} with a bad value.`,
    leftOut > 0 && `${leftOut} left out: the limit is ${MAX_PROFILES} profiles.`,
  ];
  // Two added, one replaced and one left out read "Imported 3 profiles. 1 left out: the limit is
  // 50 profiles." It counts as an error only when nothing came in although the file had something.
  return { text: text.filter(Boolean).join(" "), isError: count === 0 && skipped + leftOut > 0 };
}

interface ProfileRowProps {
  readonly profile: WorkspaceProfile;
  readonly isActive: boolean;
  readonly isModified: boolean;
  readonly onUse: () => void;
  /** Tells whether the change was kept. */
  readonly onKeep: (change: BookChange, done?: string) => boolean;
  readonly onExport: () => void;
}

function ProfileRow({ profile, isActive, isModified, onUse, onKeep, onExport }: ProfileRowProps) {
  const { id, name } = profile;
  // Null shows the normal row; the other two swap the whole row for a name field or a question.
  const [open, setOpen] = useState<"rename" | "delete" | null>(null);
  const close = () => setOpen(null);
  // A function, so that each handler works on the book as it is at the click and not as it was
  // when the row was drawn.
  const book = () => profileStore.get();
  if (open === "delete") {
    const remove = () => {
      close();
      onKeep(deleteProfile(book(), id));
    };
    return (
      <li>
        <Question text={`Delete "${name}"?`} action="Delete" danger keep="Keep" onAction={remove} onCancel={close} />
      </li>
    );
  }
  if (open === "rename") {
    return (
      <li>
        <NameField
          label={`New name for ${name}`}
          name={name}
          maxLength={MAX_PROFILE_NAME}
          onClose={(typed) => {
            // A null closes the field without a change. A refused name, for example one already
            // taken, leaves it open while the panel tells why.
            if (typed === null || onKeep(renameProfile(book(), id, typed))) close();
          }}
        />
      </li>
    );
  }
  // Default offers only use and duplicate here, in step with the book, which refuses to update,
  // rename or delete it.
  return (
    <li>
      <button type="button" className="use" aria-label={`Use ${name}`} aria-pressed={isActive} onClick={onUse}>
        <span className="tick-place">{isActive && <Icon name="check" />}</span>
        <span className="cut" title={name}>
          {name}
        </span>
        {isModified && (
          <span
            className="quiet"
            title="The layout on screen has changed since this profile was saved. Update it to keep the change."
          >
            (modified)
          </span>
        )}
      </button>
      {id !== DEFAULT_ID && (
        <>
          <BarButton
            icon="save"
            label={`Update ${name} with the layout on screen`}
            help="Save the layout on screen into this profile"
            onClick={() => onKeep(updateProfile(book(), id, currentLayout()), "Updated.")}
          />
          <BarButton icon="rename" label={`Rename ${name}`} onClick={() => setOpen("rename")} />
          <BarButton
            icon="download"
            label={`Export ${name}`}
            help="Export just this profile to a file"
            onClick={onExport}
          />
        </>
      )}
      <BarButton icon="copy" label={`Duplicate ${name}`} onClick={() => onKeep(duplicateProfile(book(), id))} />
      {id !== DEFAULT_ID && <BarButton icon="trash" label={`Delete ${name}`} onClick={() => setOpen("delete")} />}
    </li>
  );
}

interface ClashQuestionProps {
  readonly names: readonly string[];
  readonly onMerge: (mode: "replace" | "keep") => void;
  readonly onCancel: () => void;
}

function ClashQuestion({ names, onMerge, onCancel }: ClashQuestionProps) {
  const text =
    names.length === 1 ? `"${names[0]}" is already a profile.` : `${names.length} of these names are already profiles.`;
  const first = useRef<HTMLButtonElement>(null);
  // Runs once, when the question appears. Focus lands on Cancel, so pressing Enter straight away
  // merges nothing.
  useEffect(() => first.current?.focus(), []);
  useEscape(true, onCancel);
  return (
    <fieldset className="notice question" aria-label={text}>
      <p role="alert">{text}</p>
      <div className="answers">
        <Button ref={first} onClick={onCancel}>
          Cancel
        </Button>
        <Button onClick={() => onMerge("keep")}>Keep both</Button>
        <Button onClick={() => onMerge("replace")}>Replace</Button>
      </div>
    </fieldset>
  );
}
