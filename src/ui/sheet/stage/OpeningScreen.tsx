/*
 * Fills the place of the drawing while none is open, and offers the ways to open one: a button, a
 * sample, a link, a dropped file or a recent drawing. What shows depends on the stores, in a fixed
 * order: a drawing being loaded, then one that is on its way, then the ways to open, unless a
 * first drawing is still awaited. The whole area takes dropped files in each of these states. A
 * failed attempt leaves its error in the store's `doc`, and `OpeningFailure` words it above the
 * buttons.
 */
import { openPdfFiles } from "@app/drawings/opening/openFiles";
import { NO_CONNECTION, openPdfUrl } from "@app/drawings/opening/openUrl";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { type ComingDrawing, comingDrawing } from "@app/state/comingDrawing";
import { firstDrawing } from "@app/state/firstDrawing";
import { useShowsToolSetsHint } from "@app/state/panel-stores/hooks";
import { markToolSetsHintDone } from "@app/state/panel-stores/toolSetsHint";
import { useStore } from "@app/state/useStore";
import { runCommand } from "@app/ui/menus/commands/runCommand";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { RecentDrawings } from "@app/ui/shell/frame/slots";
import { Button } from "@app/widgets/button/Button";
import { Form } from "@app/widgets/field/Form";
import { Icon } from "@app/widgets/Icon";
import { KeyCaps } from "@app/widgets/status";
import { type DragEvent, useState } from "react";

/** With the commands whose keys they are. */
const SHORT_KEYS = [
  { text: "Open a PDF", commands: ["open"] },
  { text: "Line, rectangle, length", commands: ["tool:line", "tool:rectangle", "tool:length"] },
  { text: "Calibrate", commands: ["tool:calibrate"] },
];
/** These say by themselves what to do. */
const PLAIN_ERRORS = [
  "It needs a password.",
  "It is encrypted for certificates: it needs the digital ID it was encrypted for.",
  NO_CONNECTION,
];

/**
 * `OpeningFailure` also compares an error's reason with this text, so that the advice isn't shown
 * twice.
 */
const ADVICE = "Check the file is a PDF that opens elsewhere, then try again.";

/** What stands in the drawing's place while there is none: the ways to open one. */
export function OpeningScreen() {
  const doc = useAppStore((state) => state.doc);
  // While the first drawing is awaited the area stays empty, so the ways to open don't flash up
  // before it.
  const isAwaited = useStore(firstDrawing, (state) => state.isAwaited);
  const coming = useStore(comingDrawing, (state) => state.coming);
  const [isOver, setIsOver] = useState(false);
  // It stays while a drawing is tried, for those who have mistyped it.
  const [address, setAddress] = useState("");
  // The browser allows a drop just where the default of this event is prevented.
  const onDragOver = (event: DragEvent) => {
    event.preventDefault();
    setIsOver(true);
  };
  // The event also comes when the pointer moves from one child to another, and those moves are
  // ignored. When it leaves the window, `relatedTarget` is null, which `contains` answers with
  // false, so the mark goes.
  const onDragLeave = ({ currentTarget, relatedTarget }: DragEvent) => {
    if (!currentTarget.contains(relatedTarget as Node | null)) setIsOver(false);
  };
  // Without `preventDefault` the browser may open the file itself and leave the app.
  const onDrop = (event: DragEvent) => {
    event.preventDefault();
    setIsOver(false);
    // Something other than files, such as dragged text, gives an empty list and opens nothing.
    const files = [...event.dataTransfer.files];
    if (files.length > 0) void openPdfFiles(files);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: files are dropped on it; the keyboard has the buttons
    <div className="opening" onDragOver={onDragOver} onDragLeave={onDragLeave} onDrop={onDrop}>
      {doc.phase === "loading" ? (
        <h2>Opening {doc.name}</h2>
      ) : coming ? (
        <Coming {...coming} />
      ) : (
        !isAwaited && <WaysToOpen isOver={isOver} address={address} onAddress={setAddress} />
      )}
    </div>
  );
}

/**
 * Cancelling is left to the coming drawing, which brings its own `giveUp`.
 */
function Coming({ title, source, giveUp }: ComingDrawing) {
  return (
    <>
      <h2>{title}</h2>
      {source && <p className="quiet">{source}</p>}
      <Button onClick={giveUp}>Cancel</Button>
    </>
  );
}

interface LinkFormProps {
  readonly address: string;
  readonly onAddress: (typed: string) => void;
}

/**
 * `link` gathers the address and its setter, which go on to `LinkForm` untouched. The text itself
 * lives in `OpeningScreen`, as this component is unmounted while a drawing loads.
 */
function WaysToOpen({ isOver, ...link }: LinkFormProps & { readonly isOver: boolean }) {
  // The notice needs the viewer to be listed and not ready. When the list doesn't name it, nothing
  // is said.
  const lacksViewer = useAppStore(({ engine }) =>
    engine.parts.some(({ name, ready }) => name === "@quorvel-engine/viewer" && !ready),
  );
  return (
    <>
      <h1>Open a drawing</h1>
      <p className="quiet">Pick a PDF, drop one here or paste a link.</p>
      {lacksViewer && (
        <p className="notice warn" role="status">
          Engine package not ready: the viewer package has not been integrated yet, so drawings cannot be shown.
          Everything else in the app is wired and waits for it.
        </p>
      )}
      <OpeningFailure />
      <div className="drop" data-over={isOver || undefined}>
        <span data-help="open">
          <Button kind="primary" icon="open" onClick={() => runCommand("open")}>
            Open PDF
          </Button>
        </span>
        <Button kind="link" onClick={() => runCommand("openSample")}>
          Open the sample plan
        </Button>
        <LinkForm {...link} />
      </div>
      <ToolSetsHint />
      <RecentDrawings />
      <ShortKeys />
    </>
  );
}

function OpeningFailure() {
  const { phase, name, error } = useAppStore(({ doc }) => doc);
  if (phase !== "error") return null;
  const heading = name ? `${name} could not be opened` : "The drawing could not be opened";
  // The heading must be made first, as `reasonIn` looks for exactly that text at the start of the
  // error.
  const reason = reasonIn(error ?? "", heading);
  return (
    <div className="notice error" role="alert">
      <div>
        <b>{heading}</b>
        {reason && reason !== ADVICE && <p>{reason}</p>}
        {!PLAIN_ERRORS.includes(reason) && <p>{ADVICE}</p>}
      </div>
    </div>
  );
}

/** Some errors are whole sentences, as messages elsewhere need them: they begin with the heading. */
function reasonIn(error: string, heading: string): string {
  // An error that doesn't begin with the heading is already a reason, and is kept as it is.
  if (!error.startsWith(heading)) return error;
  // After "plan.pdf could not be opened" the rest may be ": the file is empty". The mark and the
  // spaces go, and the first letter is raised: "The file is empty". An error that is no more than
  // the heading leaves an empty reason, and then just the advice shows.
  const reason = error.slice(heading.length).replace(/^[.:] */, "");
  return reason.charAt(0).toUpperCase() + reason.slice(1);
}

/**
 * Spaces around the address are dropped when it is opened, not while it is typed. An address of
 * spaces alone keeps the button disabled.
 */
function LinkForm({ address, onAddress }: LinkFormProps) {
  return (
    <Form onSubmit={() => void openPdfUrl(address.trim())}>
      <input
        className="input"
        aria-label="PDF link"
        placeholder="https://example.com/drawing.pdf"
        spellCheck={false}
        value={address}
        onChange={(event) => onAddress(event.target.value)}
      />
      <Button submits disabled={!address.trim()}>
        Open link
      </Button>
    </Form>
  );
}

function ShortKeys() {
  const { key: keyOf } = useShortcutHints();
  // A command without a key adds nothing to its row, and a row left with no keys at all is not
  // drawn below.
  const rows = SHORT_KEYS.map(({ text, commands }) => ({ text, keys: commands.flatMap((id) => keyOf(id) ?? []) }));
  return (
    <p className="keys quiet">
      {rows.map(
        ({ text, keys }) =>
          keys.length > 0 && (
            <span key={text}>
              {keys.map((key) => (
                <KeyCaps key={key} keys={key} />
              ))}{" "}
              {text}
            </span>
          ),
      )}
    </p>
  );
}

/** Tells of the tool sets until the person has read it. */
function ToolSetsHint() {
  // The hook decides whether the hint shows, and "Got it" calls `markToolSetsHintDone` to end it.
  if (!useShowsToolSetsHint()) return null;
  return (
    <div className="notice tool-sets-hint" role="note">
      <Icon name="toolChest" />
      <p>Tool sets keep a tool with its style, subject, layer and columns - one click on any page.</p>
      <button type="button" className="btn link" aria-label="Dismiss the tool sets hint" onClick={markToolSetsHintDone}>
        Got it
      </button>
    </div>
  );
}
