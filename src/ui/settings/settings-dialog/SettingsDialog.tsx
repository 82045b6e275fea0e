/*
 * Shows the settings as a dialog with tabs and can take the focus straight to one of them. `tab`
 * and `focus` count only as the dialog mounts; after that the chosen tab is its own state. `PAGES`
 * gives the content for that tab, and `focusSetting` searches the finished page for the visible
 * name, not for an id. A name passed as `focus` therefore has to match what the page shows, apart
 * from letter case and outer spaces.
 */
import "./settingsDialog.css";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Tabs } from "@app/widgets/Tabs";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { ThemeColours } from "../appearance/ThemeColours";
import { InterfaceOptions } from "../InterfaceOptions";
import { ProfilesPanel } from "../profiles/ProfilesPanel";
import { AdvancedSettings } from "../shortcuts-and-advanced/AdvancedSettings";
import { ShortcutEditor } from "../shortcuts-and-advanced/ShortcutEditor";
import { GeneralSettings } from "./GeneralSettings";
import { isSettingsTab, SETTINGS_TABS, type SettingsTab } from "./settingsTabs";

/** Where the name of a setting may stand. */
const NAMES = "b, strong, legend, label > span:first-of-type, summary, button[type=submit]";
/** These are the control that they name. */
const NAMED_CONTROLS = ".theme-card, summary, button[type=submit]";
const ROWS = ".colour-row, .switch-row";
/**
 * In order of preference. The first entry also serves as the fallback for the whole page.
 */
const CONTROLS = [":is(input, textarea):not([type=file], [hidden])", "select", "button"];

interface SettingsDialogProps {
  readonly tab: string;
  /** The label of the setting that gets the focus. */
  readonly focus?: string;
  readonly onClose: () => void;
}

/**
 * The mapped type demands a page for each tab, so a new tab without one does not compile.
 */
const PAGES: { readonly [tab in SettingsTab]: () => ReactNode } = {
  general: () => <GeneralSettings />,
  appearance: () => (
    <>
      <ThemeColours />
      <InterfaceOptions />
    </>
  ),
  profiles: () => <ProfilesPanel />,
  keys: () => <ShortcutEditor />,
  advanced: () => <AdvancedSettings />,
};

/** The person's preferences. */
export function SettingsDialog({ tab, focus, onClose }: SettingsDialogProps) {
  // An unknown tab opens "general".
  const [shown, setShown] = useState<SettingsTab>(isSettingsTab(tab) ? tab : "general");
  // The page element has the tab as its key, so a change of tab replaces it and this ref follows.
  const page = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only as it opens
  useLayoutEffect(() => {
    // A layout effect runs once the elements are in place and before they are painted, so the ref
    // is set here.
    if (focus) focusSetting(page.current!, focus);
  }, []);
  return (
    <DialogShell title="Settings" closeLabel="Close settings" onClose={onClose} outlivesDrawing wide>
      <Tabs label="Settings" tabs={SETTINGS_TABS} chosen={shown} onChoose={setShown} />
      <div
        ref={page}
        key={shown}
        className="settings-page"
        role="tabpanel"
        aria-label={SETTINGS_TABS.find(({ id }) => id === shown)!.name}
      >
        {PAGES[shown]()}
      </div>
    </DialogShell>
  );
}

/** Brings the setting of this name into view and gives it the focus; without one, the first field. */
function focusSetting(page: HTMLElement, label: string): void {
  const wanted = plain(label);
  const name = [...page.querySelectorAll<HTMLElement>(NAMES)].find((element) => nameIn(element) === wanted);
  const own = name?.closest<HTMLElement>(NAMED_CONTROLS) ?? null;
  // Goes from the control itself to its row, then to the nearest label or fieldset. A row wins
  // even where a label is nearer.
  const place = own ?? name?.closest<HTMLElement>(ROWS) ?? name?.closest<HTMLElement>("label, fieldset") ?? null;
  const control = own ?? (place && firstControl(place)) ?? page.querySelector<HTMLElement>(CONTROLS[0]!);
  (place ?? name)?.scrollIntoView({ block: "center" });
  // The line above has already centred the place, and a second scroll would undo that. Without a
  // place, the focus may scroll by itself.
  control?.focus({ preventScroll: place !== null });
}

function firstControl(place: HTMLElement): HTMLElement | null {
  // Kind goes before position: an input that stands after a button is still chosen first.
  for (const kind of CONTROLS) {
    const control = place.querySelector<HTMLElement>(kind);
    if (control) return control;
  }
  return null;
}

/** Notes may stand behind the name, in elements of their own. */
function nameIn(element: HTMLElement): string {
  // Takes the first text that is not blank, so "Contrast " followed by a note element gives
  // "contrast". A name wholly inside a child element falls back to the full text.
  const first = [...element.childNodes].find((node) => node.nodeType === Node.TEXT_NODE && plain(node.textContent));
  return plain((first ?? element).textContent);
}

function plain(text: string | null): string {
  return (text ?? "").trim().toLowerCase();
}
