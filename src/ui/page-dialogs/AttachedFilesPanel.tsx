/*
 * Shows the files a drawing carries and lets people attach, pin, download, rename, reorder and
 * remove them. The panel follows a shared store of carried files and picks between a hint, an
 * error, an offer to read a large drawing, and the list. The list splits the files into those
 * embedded in the document and those pinned to pages. Changes go out as commands and are not
 * written into the lists here, so what is shown changes when the store does. Local state holds
 * just what belongs to the view: the drop highlight, the row being renamed and the row asking
 * about removal.
 */
import "./attachedFiles.css";
import { pickFiles } from "@app/commands/drawing-set/pickFiles";
import {
  addAttachments,
  type CarriedFiles,
  carriedFilesStore,
  downloadAttachment,
  downloadPageAttachment,
  followCarriedFiles,
  readCarriedFilesNow,
  removeAttachment,
  renamePortfolioItem,
  reorderPortfolioFiles,
  startPin,
} from "@app/commands/pages/attachments";
import { fileTypeTag, formatFileSize } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { goTo } from "@app/state/engine-access/engineCommands";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { pageLabelsOrNumbers } from "@app/state/panel-stores/pagePanelStore";
import { useIsComing } from "@app/state/useAwaitsRows";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { classNames } from "@app/widgets/classNames";
import { MAX_ATTACHMENT_NAME_CHARS } from "@app/widgets/dialog-shell/closePageDialog";
import { NameField } from "@app/widgets/field/NameField";
import { Icon } from "@app/widgets/Icon";
import { Empty, Notice } from "@app/widgets/notices";
import { useEscape } from "@app/widgets/popup/escape";
import { carriesFiles } from "@app/widgets/view-aids/fileDrop";
import { groupBy } from "@quorvel/core/groupBy";
import type { EmbeddedAttachment, PageAttachment } from "@quorvel/editing/pages/files/attachments/listAttachments";
import { type DragEvent, type ReactNode, useEffect, useRef, useState } from "react";

/** Behind all files of a portfolio that have a place. */
const NO_PLACE = 1_000_000_000;
/**
 * Ten characters: a modified text that begins like 2026-12-31T08:15 is cut to 2026-12-31.
 */
const DAY_LENGTH = "2026-12-31".length;

/** The files that the drawing carries. */
export function AttachedFilesPanel() {
  const phase = useAppStore(({ doc }) => doc.phase);
  const { items, isLarge, error } = useStore(carriedFilesStore, (state) => state);
  // Empty lists stand in until the items are read, so the hooks below run on each render, before
  // any of the early returns.
  const { embedded, onPages } = (items ?? NO_FILES).attachments;
  const isComing = useIsComing(items !== null, embedded.length + onPages.length);
  // Starts following once, when the panel mounts, even if no drawing is ready yet. React calls
  // whatever function it returns when the panel goes, so its return value matters.
  useEffect(followCarriedFiles, []);

  // The order decides what wins: without a ready drawing neither an old error nor the offer to
  // read is shown, and an error comes before the offer.
  if (phase !== "ready") return <Empty text="Open a drawing to see its attached files." />;
  if (error) return <Notice tone="error" text={error} />;
  if (isLarge) {
    const read = { label: "Read attached files", run: () => void readCarriedFilesNow() };
    return <Empty text="This drawing is large: reading its attached files takes a moment." action={read} />;
  }
  return <CarriedFilesList carried={items} isComing={isComing} />;
}

const NO_FILES: CarriedFiles = { attachments: { embedded: [], onPages: [] }, portfolio: null };

interface CarriedFilesListProps {
  /** Null while they are being read: the buttons above them stay. */
  readonly carried: CarriedFiles | null;
  /**
   * Tells an empty list that is still loading from one that has no files.
   */
  readonly isComing: boolean;
}

function CarriedFilesList({ carried, isComing }: CarriedFilesListProps) {
  const { attachments, portfolio } = carried ?? NO_FILES;
  const { embedded, onPages } = attachments;
  // Counts as busy while a page command runs and also while the files are unread, so nothing is
  // attached through the buttons before the list is known.
  const isBusy = usePagePanelStore(({ busy }) => busy !== null) || !carried;
  const summary = countAndSize(embedded);
  const [isDropTarget, setDropTarget] = useState(false);
  // Serves both buttons: the command handed in decides whether the chosen files are attached to
  // the drawing or pinned to a page.
  const pick = (use: typeof addAttachments | typeof startPin) => {
    const drawing = frontDrawing(); // another one may come while the person looks for the files
    pickFiles({ accept: "", multiple: true }, (files) => void use(files, drawing));
  };
  // Drags without files are left to others. For files, the default is prevented so that the
  // browser does not open them, and the event stops here so that a drop handler further out does
  // not take them a second time.
  const drop = (event: DragEvent) => {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    event.stopPropagation();
    setDropTarget(false);
    const files = [...event.dataTransfer.files];
    if (files.length > 0) void addAttachments(files);
  };
  return (
    <section
      className={classNames("attached-files", isDropTarget && "drop-target")}
      aria-label="Attached files"
      onDragOver={(event) => {
        if (!carriesFiles(event)) return;
        // Without this on each dragover the browser refuses the drop, and the drop handler would
        // not run.
        event.preventDefault();
        event.stopPropagation();
        setDropTarget(true);
      }}
      onDragLeave={(event) => {
        // Leave events also bubble up from children. The highlight goes only when the pointer
        // moves to something outside the section, or to nothing known, so it does not flicker
        // between rows.
        if (!(event.relatedTarget instanceof Node && event.currentTarget.contains(event.relatedTarget)))
          setDropTarget(false);
      }}
      onDrop={drop}
    >
      <div className="head">
        <span className="count cut fill" title={summary}>
          {summary}
        </span>
        <BarButton
          icon="setDest"
          label="Pin files to a page"
          disabled={isBusy}
          onClick={onFirstClick(() => pick(startPin))}
        />
        <Button icon="attach" disabled={isBusy} onClick={onFirstClick(() => pick(addAttachments))}>
          Attach
        </Button>
      </div>
      <div className="body">
        {embedded.length + onPages.length === 0 && (
          <Empty text={isComing ? "Loading attached files..." : "No files attached."} />
        )}
        {embedded.length > 0 && <EmbeddedFiles files={embedded} portfolio={portfolio} isBusy={isBusy} />}
        <PinnedFiles files={onPages} />
      </div>
    </section>
  );
}

/**
 * A total is given only when each size is known: two files with one null size read "2 in this
 * file", with no sum that would be too low. No files give an empty text.
 */
function countAndSize(files: readonly EmbeddedAttachment[]): string {
  if (files.length === 0) return "";
  const count = `${files.length} in this file`;
  const sizes = files.map(({ size }) => size);
  return sizes.includes(null)
    ? count
    : `${count}, ${formatFileSize(sizes.reduce<number>((sum, size) => sum + (size ?? 0), 0))}`;
}

interface EmbeddedFilesProps extends Pick<CarriedFiles, "portfolio"> {
  readonly files: readonly EmbeddedAttachment[];
  readonly isBusy: boolean;
}

function EmbeddedFiles({ files, portfolio, isBusy }: EmbeddedFilesProps) {
  // Both hold a file's key, not its index, so they stay with the file when the order changes, and
  // at most one row asks and one is renamed at a time.
  const [asked, setAsked] = useState<string | null>(null);
  const [renamed, setRenamed] = useState<string | null>(null);
  // Without a portfolio the map is empty, so lookups for folders find nothing.
  const entries = new Map(portfolio?.map((entry) => [entry.key, entry]));
  // Files without an entry or an order sort to the end. Sorting is stable, so they keep their
  // given order among themselves.
  const placeOf = ({ key }: EmbeddedAttachment) => entries.get(key)?.order ?? NO_PLACE;
  const shown = portfolio ? files.toSorted((a, b) => placeOf(a) - placeOf(b)) : files;
  // Swaps two neighbours in the shown order and sends the whole list of keys: with a, b, c, moving
  // index 1 to 0 sends b, a, c. Both indexes must lie in the list, which is why the first row
  // cannot go up or the last one down.
  const move = (from: number, to: number) => {
    const keys = shown.map(({ key }) => key);
    [keys[from], keys[to]] = [keys[to], keys[from]];
    void reorderPortfolioFiles(keys);
  };
  // A null or blank name closes the field and changes nothing. Otherwise the field closes only
  // once the command reports success, so after a refusal the person can still correct the name.
  const rename = async (key: string, name: string | null) => {
    if (!name?.trim() || (await renamePortfolioItem(key, name))) setRenamed(null);
  };
  return (
    <ul aria-label="Files in this PDF">
      {shown.map((file, index) => {
        const { key, name, description, mime } = file;
        const get = () => void downloadAttachment(key, name, mime);
        return (
          <li key={key}>
            <TypeTag name={name} />
            {renamed === key ? (
              <NameField
                small
                label={`New name for ${name}`}
                name={name}
                maxLength={MAX_ATTACHMENT_NAME_CHARS}
                onClose={(typed) => void rename(key, typed)}
              />
            ) : (
              <NameButton name={name} help={description || `Download ${name}`} onClick={get}>
                <FolderChip folder={entries.get(key)?.folder ?? ""} />
                <span className="count cut">{sizeAndDay(file)}</span>
              </NameButton>
            )}
            {asked === key ? (
              <RemoveQuestion
                onKeep={() => setAsked(null)}
                onRemove={() => {
                  // The question goes away before the removal starts, so it cannot be answered
                  // twice while the command runs.
                  setAsked(null);
                  void removeAttachment(key);
                }}
              />
            ) : (
              // biome-ignore lint/a11y/noStaticElementInteractions: its buttons leave the focus to a name that is being typed
              <span className="actions" onMouseDown={renamed === key ? (event) => event.preventDefault() : undefined}>
                {portfolio && (
                  <>
                    <BarButton
                      small
                      icon="up"
                      label={`Move ${name} up`}
                      help="Move up"
                      disabled={isBusy || index === 0}
                      onClick={() => move(index, index - 1)}
                    />
                    <BarButton
                      small
                      icon="down"
                      label={`Move ${name} down`}
                      help="Move down"
                      disabled={isBusy || index === shown.length - 1}
                      onClick={() => move(index, index + 1)}
                    />
                    <BarButton
                      small
                      icon="rename"
                      label={`Rename ${name}`}
                      help="Rename"
                      disabled={isBusy}
                      onClick={() => setRenamed(key)}
                    />
                  </>
                )}
                <BarButton small icon="download" label={`Download ${name}`} help="Download" onClick={get} />
                <BarButton
                  small
                  icon="trash"
                  label={`Remove ${name}`}
                  help="Remove"
                  disabled={isBusy}
                  onClick={() => setAsked(key)}
                />
              </span>
            )}
          </li>
        );
      })}
    </ul>
  );
}

/**
 * Joins size and day with two spaces; a missing day, or an empty size text, is dropped together
 * with its gap.
 */
function sizeAndDay({ size, modified }: EmbeddedAttachment): string {
  return [formatFileSize(size), modified?.slice(0, DAY_LENGTH)].filter(Boolean).join("  ");
}

/**
 * Groups pinned files under a heading for each page. Page indexes count from zero here, while the
 * shown number and the call that goes to the page count from one: index 4 without a label reads
 * "Page 5". A file without a ref takes its position within the group as its key.
 */
function PinnedFiles({ files }: { readonly files: readonly PageAttachment[] }) {
  const count = useAppStore(({ doc }) => doc.pages.length);
  const labels = pageLabelsOrNumbers(
    usePagePanelStore(({ facts }) => facts),
    count,
  );
  return [...groupBy(files, ({ page }) => page)].map(([page, pinned]) => {
    const label = labels[page] || String(page + 1);
    return (
      <section key={page} className="section" aria-label={`Files on page ${label}`}>
        <h3 className="group-head">Page {label}</h3>
        <ul>
          {pinned.map(({ ref, name, description }, index) => (
            <li key={ref || index}>
              <TypeTag name={name} />
              <NameButton name={name} help={description || "Go to it"} onClick={() => goTo(page + 1)}>
                {description !== name && <span className="count cut">{description}</span>}
              </NameButton>
              <span className="actions">
                <BarButton
                  small
                  icon="download"
                  label={`Download ${name}`}
                  help="Download"
                  onClick={() => void downloadPageAttachment(ref, name)}
                />
              </span>
            </li>
          ))}
        </ul>
      </section>
    );
  });
}

function TypeTag({ name }: { readonly name: string }) {
  return <span className="type">{fileTypeTag(name)}</span>;
}

interface NameButtonProps {
  readonly name: string;
  readonly help: string;
  readonly onClick: () => void;
  /** What else is known of the file. */
  readonly children: ReactNode;
}

function NameButton({ name, help, onClick, children }: NameButtonProps) {
  return (
    <button type="button" className="name" title={help} onClick={onFirstClick(onClick)}>
      <span className="cut">{name}</span>
      {children}
    </button>
  );
}

/**
 * Files outside any folder, and those of a drawing that is no portfolio, come with an empty text
 * and get no chip.
 */
function FolderChip({ folder }: { readonly folder: string }) {
  if (!folder) return null;
  return (
    <span className="folder cut" title={`In the folder ${folder}`}>
      <Icon name="open" size={14} />
      {folder}
    </span>
  );
}

/**
 * Takes the place of the row's buttons until it is answered. Focus moves to Remove when it
 * appears, so the keyboard can confirm at once, while Escape does the same as Keep. The effect
 * runs once, so later renders do not pull the focus back.
 */
function RemoveQuestion({ onKeep, onRemove }: { readonly onKeep: () => void; readonly onRemove: () => void }) {
  const answer = useRef<HTMLButtonElement>(null);
  useEscape(true, onKeep);
  useEffect(() => answer.current?.focus(), []);
  return (
    <span className="answers">
      <Button onClick={onKeep}>Keep</Button>
      <Button ref={answer} kind="danger" onClick={onFirstClick(onRemove)}>
        Remove
      </Button>
    </span>
  );
}
