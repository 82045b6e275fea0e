import "./settingsDialog.css";
import { DialogShell } from "@app/widgets/dialog-shell";
import { Tabs } from "@app/widgets/tabs";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { ThemeColours } from "../appearance";
import { InterfaceOptions } from "../interface-options";
import { ProfilesPanel } from "../profiles/ProfilesPanel";
import { AdvancedSettings, ShortcutEditor } from "../shortcuts-and-advanced";
import { focusSetting } from "./focusSetting";
import { GeneralSettings } from "./GeneralSettings";
import { isSettingsTab, SETTINGS_TABS, type SettingsTab } from "./tabs";

interface SettingsDialogProps {
  readonly tab: string;
  /** The label of the setting that gets the focus. */
  readonly focus?: string;
  readonly onClose: () => void;
}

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
  const [shown, setShown] = useState<SettingsTab>(isSettingsTab(tab) ? tab : "general");
  const page = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only as it opens
  useLayoutEffect(() => {
    if (focus) focusSetting(page.current!, focus);
  }, []);
  return (
    <DialogShell title="Settings" closeLabel="Close settings" onClose={onClose} wide>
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
