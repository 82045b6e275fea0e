// Every widget in every state, for the people who build views:
// npx vite, then http://localhost:5173/src/widgets/look/gallery.html. The application's bundle leaves it out.
import "./index";
import "./gallery.css";
import {
  type ContrastMode,
  type InterfaceScale,
  setContrastMode,
  setInterfaceScale,
  startAccessibility,
} from "@app/state/interface-options/interfaceOptions";
import { useAccessibilityPrefs } from "@app/state/interface-options/useAccessibilityPrefs";
import { setThemeMode } from "@app/state/theme/themeChanges";
import { startTheme } from "@app/state/theme/themeStore";
import { useTheme } from "@app/state/theme/useTheme";
import type { ThemeMode } from "@quorvel/core/theme/prefs";
import { type ReactNode, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { BarButton } from "../bar-controls/BarButton";
import { Toolbar } from "../bar-controls/Toolbar";
import { horizontalAlignments, textStyleFlags } from "../bar-controls/textChoices";
import { Button } from "../button/Button";
import { CardHead, FactRow } from "../Card";
import { COMMON_COLOURS, ColourPicker } from "../colour-picker/ColourPicker";
import { Swatch } from "../colour-picker/Swatch";
import { DialogShell } from "../dialog-shell/DialogShell";
import { PageRangeField } from "../dialog-shell/PageRangeField";
import { Question } from "../dialog-shell/Question";
import { CheckRow, Choice, RadioRows, SearchField, Segments } from "../field/choices";
import { Field } from "../field/Field";
import { TypedField } from "../field/TypedField";
import { Icon } from "../Icon";
import type { MenuRow } from "../menu/Menu";
import { MenuButton } from "../menu/MenuButton";
import { Empty, Notice, Progress } from "../notices";
import { PanelHead, Section } from "../Panel";
import { Popup } from "../popup/Popup";
import { Avatar, KeyCaps, Pill, StatusDot } from "../status";
import { Tabs } from "../Tabs";
import { SortHeading } from "../table/SortHeading";
import { installRovingTabIndex } from "../view-aids/rovingTabIndex";

/**
 * Given to controls whose value is fixed in the markup. Using one calls this and changes no state,
 * so it keeps the look its exhibit is there to show.
 */
const nothing = () => {};

/**
 * Frames one group of samples under a heading. Without `whole` the class is undefined, and React
 * then leaves the attribute out altogether.
 */
function Exhibit({ title, whole, children }: { title: string; whole?: boolean; children: ReactNode }) {
  return (
    <section className={whole ? "whole" : undefined}>
      <h2>
        <b>{title}</b>
      </h2>
      {children}
    </section>
  );
}

/**
 * The type ties each value to a `ThemeMode`, so a misspelt mode fails the type check instead of
 * reaching `setThemeMode`. The order here is the order of the segments.
 */
const THEMES: { value: ThemeMode; label: string }[] = [
  { value: "light", label: "Light" },
  { value: "dark", label: "Dark" },
  { value: "grey", label: "Grey" },
  { value: "system", label: "System" },
];

/**
 * Keeps no state of its own. A click goes out through one of the setters, and the segment that is
 * marked follows from what the two hooks report afterwards. The sizes are mapped from plain
 * numbers, so 125 becomes the label "125 %". Mapping widens them to `number`, which is why the
 * cast is there, and why the compiler won't notice a size that `InterfaceScale` doesn't have.
 */
function LookControls() {
  // The segments show the chosen mode, so "System" stays marked as such, whichever look it leads
  // to.
  const { prefs } = useTheme();
  const { contrast, scale } = useAccessibilityPrefs();
  return (
    <Exhibit title="Look" whole>
      <div className="row">
        <Segments label="Theme" value={prefs.mode} choices={THEMES} onChange={setThemeMode} />
        <Segments<ContrastMode>
          label="Contrast"
          value={contrast}
          choices={[
            { value: "off", label: "Plain" },
            { value: "on", label: "High contrast" },
          ]}
          onChange={setContrastMode}
        />
        <Segments<InterfaceScale>
          label="Size"
          value={scale}
          choices={[100, 125, 150].map((value) => ({ value: value as InterfaceScale, label: `${value} %` }))}
          onChange={setInterfaceScale}
        />
      </div>
    </Exhibit>
  );
}

/**
 * One list for all the menu buttons of this page, so a change here shows in the toolbars, the
 * popup and the dialog alike. Between them the rows cover an icon, a hint, a disabled row, a check
 * mark, a separator and a dangerous action. The check mark is a constant: picking "Details"
 * doesn't turn it off.
 */
const ACTIONS: MenuRow[] = [
  { id: "lock", label: "Lock", icon: "lock" },
  { id: "duplicate", label: "Duplicate", icon: "copy", hint: "Ctrl+D" },
  { id: "paste", label: "Paste", icon: "paste", hint: "Ctrl+V", disabled: true },
  { id: "details", label: "Details", checked: true },
  "separator",
  { id: "delete", label: "Delete", icon: "trash", hint: "Del", danger: true },
];

/**
 * Builds the tools once and hands the same elements to three toolbars. That works because a React
 * element only describes what to draw: each toolbar mounts buttons of its own. The pressed text
 * styles come from the one state here, so a style toggled in one toolbar changes in all three.
 */
function Bars() {
  const [flags, setFlags] = useState<readonly string[]>(["bold"]);
  // Makes a new array each time, as React skips the update when it is given the same one again.
  // From ["bold"], toggling "italic" gives ["bold", "italic"], and toggling "bold" after that
  // leaves ["italic"].
  const toggle = (key: string) =>
    setFlags(flags.includes(key) ? flags.filter((flag) => flag !== key) : [...flags, key]);
  // Mixes buttons with an icon alone, with a word, pressed and disabled, and menu buttons whose
  // face is an icon, a text or a swatch. "Length" is pressed for good, while the text styles
  // follow `flags`.
  const tools = (
    <>
      <BarButton icon="highlight" label="Highlight" mark="#ffcd45" onClick={nothing} />
      <BarButton icon="length" label="Length" word="Length" shortcut="M" pressed onClick={nothing} />
      <MenuButton icon="chevronDown" label="Length tools" rows={ACTIONS} onPick={nothing} />
      <BarButton icon="area" label="Area" word="Area" onClick={nothing} disabled />
      <i className="divider" />
      {textStyleFlags.map(({ key, label, icon }) => (
        <BarButton key={key} icon={icon} label={label} pressed={flags.includes(key)} onClick={() => toggle(key)} />
      ))}
      {horizontalAlignments.map(({ value, label, icon }) => (
        <BarButton key={value} icon={icon} label={label} onClick={nothing} />
      ))}
      <MenuButton label="Line width" face="1.5 pt" rows={ACTIONS} onPick={nothing} />
      <MenuButton label="Line colour" face={<Swatch colour="#0f67e0" label="Blue" />} rows={ACTIONS} onPick={nothing} />
    </>
  );
  // Goes in through a prop of its own, apart from the tools, so the toolbar can tell the two
  // groups from each other. One button is enabled and one disabled.
  const end = (
    <>
      <BarButton icon="undo" label="Undo" onClick={nothing} />
      <BarButton icon="redo" label="Redo" disabled onClick={nothing} />
    </>
  );
  // All three get the same tools and the same end. They differ only in label, in the width their
  // exhibit asks for and in `wrapsFor`, so any other difference on the screen comes from how the
  // toolbar deals with its room.
  return (
    <>
      <Exhibit title="Toolbar on one line" whole>
        <Toolbar label="Tools" end={end}>
          {tools}
        </Toolbar>
      </Exhibit>
      <Exhibit title="Too narrow: More tools">
        <Toolbar label="Narrow tools" end={end}>
          {tools}
        </Toolbar>
      </Exhibit>
      <Exhibit title="Toolbar that wraps">
        <Toolbar label="Wrapping tools" end={end} wrapsFor="showing">
          {tools}
        </Toolbar>
      </Exhibit>
    </>
  );
}

/**
 * Shows what opens over the page. The texts typed in the popup and the dialog are kept here and
 * not in what opens, because that is unmounted on closing. A name or page range that was entered
 * is therefore still there at the next opening.
 */
function Popups() {
  // Shared by the filter button and the popup that belongs to it. The button is drawn whether the
  // popup is open or not, so it is already mounted when a click opens the popup.
  const anchor = useRef<HTMLButtonElement>(null);
  // One value for all three, so no two of them can be open at once. "dialog" and "wide" lead to
  // the same shell with the same content, and differ only in its `wide` prop.
  const [open, setOpen] = useState<"popup" | "dialog" | "wide" | null>(null);
  // The field trims what is typed before it becomes the name: " Hall " is read as "Hall". Blanks
  // alone are read as null, so they never get here as a name.
  const [name, setName] = useState("Reading room");
  // Kept as the text that was typed. Nothing here takes the range apart: the field gets the text
  // together with its setter.
  const [pages, setPages] = useState("1-2, 7");
  // Serves the popup, the dialog and both buttons in the dialog's footer. "Print" therefore ends
  // like "Cancel" and prints nothing.
  const close = () => setOpen(null);
  // The filter button sets the state back to null when its popup is already open, so it closes
  // what it opened. The radio rows and the layout have fixed values, so choosing another row
  // leaves the first one chosen. Menu buttons are repeated inside the popup and the dialog to show
  // a menu that opens from something already lying over the page.
  return (
    <Exhibit title="Menus, popups, dialogs">
      <div className="row">
        <MenuButton icon="more" label="More" rows={ACTIONS} onPick={nothing} />
        <BarButton
          ref={anchor}
          icon="filter"
          label="Filter"
          word="Filter"
          opens={open === "popup"}
          onClick={() => setOpen(open === "popup" ? null : "popup")}
        />
        <Button onClick={() => setOpen("dialog")}>Print...</Button>
        <Button onClick={() => setOpen("wide")}>Wide...</Button>
      </div>
      {open === "popup" && (
        <Popup anchor={anchor} label="Filter" onClose={close}>
          <Field label="Name">
            <TypedField label="Name" value={name} read={(text) => text.trim() || null} onCommit={setName} />
          </Field>
          <MenuButton icon="more" label="More in a popup" rows={ACTIONS} onPick={nothing} />
        </Popup>
      )}
      {(open === "dialog" || open === "wide") && (
        <DialogShell
          title="Print"
          onClose={close}
          wide={open === "wide"}
          footer={
            <>
              <span className="quiet" role="status">
                No pages chosen
              </span>
              <Button onClick={close}>Cancel</Button>
              <Button kind="primary" onClick={close}>
                Print
              </Button>
            </>
          }
        >
          <PageRangeField
            label="Pages"
            range={{ text: pages, setText: setPages, count: 3, labels: [] }}
            hint="All pages"
          />
          <RadioRows
            label="Include"
            value="all"
            choices={[
              { value: "all", label: "Markups (24)", note: "As they are on the screen" },
              { value: "none", label: "The drawing alone" },
            ]}
            onChange={nothing}
          />
          <Field label="Layout">
            <Choice
              label="Layout"
              value="one"
              choices={[{ value: "one", label: "One page per sheet" }]}
              onChange={nothing}
            />
          </Field>
          <div>
            <MenuButton icon="more" label="More in a dialog" rows={ACTIONS} onPick={nothing} />
          </div>
        </DialogShell>
      )}
    </Exhibit>
  );
}

/**
 * Each field that can be changed has its own state and gets its value back from it. The web
 * address is the exception: React sets its text once and then leaves it to the browser, and its
 * error stays whatever is typed.
 */
function Fields() {
  const [text, setText] = useState("door");
  const [isOn, setIsOn] = useState(true);
  // Has to equal the `value` of one of the choices below, not its label, for a segment to be
  // marked.
  const [order, setOrder] = useState("made");
  // A number here but text in the field, so it is converted both ways. Typing "2.5" is read as
  // 2.5. "abc" gives NaN and "0" gives 0, and as both are falsy, `read` turns them into null.
  const [width, setWidth] = useState(1.5);
  return (
    <Exhibit title="Fields">
      <SearchField label="Search comments" value={text} onChange={setText} />
      <Field label="Line width" hint="Between 0.25 and 48">
        <TypedField
          label="Line width"
          value={String(width)}
          unit="pt"
          read={(typed) => Number(typed) || null}
          onCommit={setWidth}
        />
      </Field>
      <Field label="Web address" error="This is no web address.">
        <input className="input" defaultValue="htp:/" />
      </Field>
      <Segments
        label="Order"
        value={order}
        choices={[
          { value: "made", label: "Made" },
          { value: "position", label: "Position" },
          { value: "list", label: "List", icon: "table" },
        ]}
        onChange={setOrder}
      />
      <CheckRow label="Include hidden markups" value={isOn} onChange={setIsOn} />
      <CheckRow label="Not now" value={false} onChange={nothing} disabled />
    </Exhibit>
  );
}

function Panels() {
  // Drives both rows of tabs. Their ids don't overlap, so only one row at a time has a chosen tab:
  // at first "sheets" in the side panel, and after a click on "Measure" the upper row instead.
  const [tab, setTab] = useState("sheets");
  // The section doesn't keep this itself: it reports a toggle, and the new value comes back
  // through `open`.
  const [isOpen, setIsOpen] = useState(true);
  // Either answer sets this to false and nothing sets it back, so the question is gone until the
  // page is loaded again. As it is kept outside the section, folding that up and opening it
  // doesn't bring the question back.
  const [asks, setAsks] = useState(true);
  // The upper tabs are made from bare labels, each of which is its own id, so renaming one changes
  // the value that is stored in `tab` too.
  return (
    <Exhibit title="Panel">
      <Tabs
        label="Toolbars"
        chosen={tab}
        onChoose={setTab}
        tabs={["View", "Annotate", "Measure"].map((label) => ({ id: label, label }))}
      />
      <div className="panel">
        <PanelHead title="Bookmarks" count={24} onClose={nothing}>
          <BarButton icon="bookmarkAdd" label="Add a bookmark" onClick={nothing} />
        </PanelHead>
        <Tabs
          label="Side panel"
          chosen={tab}
          onChoose={setTab}
          tabs={[
            { id: "sheets", label: "Sheets", icon: "thumbnails" },
            { id: "bookmarks", label: "Bookmarks", icon: "bookmark" },
            { id: "layers", label: "Layers", icon: "layers" },
          ]}
        />
        <Section
          title="Ground floor"
          open={isOpen}
          onToggle={() => setIsOpen(!isOpen)}
          actions={<BarButton small icon="more" label="More" onClick={nothing} />}
        >
          {asks && (
            <Question
              text="Delete 3 bookmarks?"
              action="Delete"
              danger
              onAction={() => setAsks(false)}
              onCancel={() => setAsks(false)}
            />
          )}
          <Empty text="Bookmarks lead to places of the drawing." action={{ label: "Add one here", run: nothing }} />
        </Section>
      </div>
    </Exhibit>
  );
}

/**
 * Puts the exhibits in order. Those that need state are mostly components of their own, so using
 * them redraws only them. The colour is kept here because two exhibits share it, and each change
 * of it renders the gallery again.
 */
function Gallery() {
  // Links the row of swatches to the colour picker below. Picking a swatch changes the picker's
  // value, and a preview or commit in the picker can press a swatch. They are compared as plain
  // text, so "#4991F3" wouldn't match "#4991f3". The swatch for no colour does nothing when
  // picked, which keeps this a string.
  const [colour, setColour] = useState("#4991f3");
  // Progress is shown with a known total, 3 of 12, and without numbers. The card and the table are
  // partly plain markup, so their class names have to agree with the style sheets. In the table
  // only the first row is marked as selected and can take the focus.
  return (
    <main className="gallery">
      <LookControls />
      <Bars />
      <Exhibit title="Buttons">
        <div className="row">
          <Button>Plain</Button>
          <Button kind="primary">Primary</Button>
          <Button kind="danger">Delete</Button>
          <Button kind="link">A link</Button>
        </div>
        <div className="row">
          <Button icon="download">With icon</Button>
          <Button busy>Saving...</Button>
          <Button disabled>Disabled</Button>
          <Button kind="primary" disabled>
            Disabled
          </Button>
        </div>
      </Exhibit>
      <Popups />
      <Fields />
      <Panels />
      <Exhibit title="Notices">
        <Notice tone="info" text="Side files are read every minute." />
        <Notice tone="warn" text="This sheet has no scale." action={{ label: "Set the scale", run: nothing }} />
        <Notice tone="error" text="Reading the bookmarks failed: the file is damaged. Save a copy, then try again." />
        <Progress label="Reading pages" done={3} total={12} onCancel={nothing} />
        <Progress label="Loading comments..." />
      </Exhibit>
      <Exhibit title="Small marks">
        <div className="row">
          <StatusDot tone="accepted" />
          <Pill text="Accepted" tone="accepted" onClick={nothing} />
          <Pill text="Rejected" tone="rejected" />
          <Pill text="Own" tone="c3" pressed onClick={nothing} />
          <Avatar name="Ines Okoro" colour="#7546c8" />
          <Avatar name="Mats" colour="#e8b85a" />
          <KeyCaps keys="Ctrl++" />
          <KeyCaps keys="Ctrl+Shift+K" />
          <Icon name="cloud" colour="#e02020" />
          <Icon name="saving" spin />
        </div>
        <div className="row">
          <Swatch colour={null} label="None" onPick={nothing} />
          {COMMON_COLOURS.map((common) => (
            <Swatch
              key={common}
              colour={common}
              label={common}
              pressed={common === colour}
              onPick={() => setColour(common)}
            />
          ))}
        </div>
      </Exhibit>
      <Exhibit title="Card over the drawing">
        <section className="pop card">
          <CardHead icon="area" title="Area">
            <BarButton icon="grip" label="Move" onClick={nothing} />
          </CardHead>
          <dl>
            <FactRow
              label="Scale"
              value={
                <Choice label="Scale" small value="50" choices={[{ value: "50", label: "1:50" }]} onChange={nothing} />
              }
            />
            <FactRow label="Area" value="112.20 m²" isResult />
            <FactRow
              label="Name"
              value={<TypedField label="Name" small value="Café" read={String} onCommit={nothing} />}
            />
          </dl>
        </section>
      </Exhibit>
      <Exhibit title="Table">
        <div className="body">
          <table className="table">
            <thead>
              <tr>
                <SortHeading text="Subject" onSort={nothing} />
                <SortHeading text="Measured" direction="descending" numeric onSort={nothing} />
              </tr>
            </thead>
            <tbody>
              <tr aria-selected="true" tabIndex={0}>
                <td>Reading room</td>
                <td className="number">112.20 m²</td>
              </tr>
              <tr>
                <td>Café</td>
                <td className="number">23.70 m²</td>
              </tr>
            </tbody>
          </table>
        </div>
      </Exhibit>
      <Exhibit title="Colour picker">
        <ColourPicker label="Accent" value={colour} recent={["#7546c8"]} onPreview={setColour} onCommit={setColour} />
      </Exhibit>
    </main>
  );
}

// Theme and accessibility options are started before the first render, because `LookControls`
// reads both as soon as it is drawn.
startTheme();
startAccessibility();
// Called once for the page, outside the components, so that rendering again doesn't install it
// again.
installRovingTabIndex();
// The exclamation mark only quiets the compiler. The HTML page has to hold an element with the id
// "root" before this runs, or `createRoot` throws and nothing is drawn.
createRoot(document.getElementById("root")!).render(<Gallery />);
