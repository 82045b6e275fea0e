/** The tabs of the settings, in their order. `name` is the tab's whole name. */
export const SETTINGS_TABS = [
  { id: "general", label: "General", name: "General" },
  { id: "appearance", label: "Appearance", name: "Appearance" },
  { id: "profiles", label: "Profiles", name: "Profiles" },
  { id: "keys", label: "Shortcuts", name: "Keyboard shortcuts" },
  { id: "advanced", label: "Advanced", name: "Advanced" },
] as const;

export type SettingsTab = (typeof SETTINGS_TABS)[number]["id"];

export function isSettingsTab(value: unknown): value is SettingsTab {
  return SETTINGS_TABS.some(({ id }) => id === value);
}
