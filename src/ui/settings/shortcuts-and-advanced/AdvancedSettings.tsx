/*
 * Lists the viewer's switches in groups by section, narrowed by the search text. That text is the
 * only state held here. Each switch reads its value from the viewer store and writes it back with
 * `setViewerSetting`, so one changed elsewhere, as by a profile, shows correctly here.
 */
import "./shortcutsAndAdvanced.css";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { searchSettings, type ViewerSettingRow, viewerSettingRows } from "@app/state/viewer-store/viewerSettings";
import { setViewerSetting } from "@app/ui/menus/commands/settings";
import { SearchField } from "@app/widgets/field/choices";
import { Empty } from "@app/widgets/notices";
import { useState } from "react";

/** The switches of the viewer, by section. */
export function AdvancedSettings() {
  const [query, setQuery] = useState("");
  const rows = searchSettings(query, viewerSettingRows);
  // A set keeps the order of first appearance: rows from A, B, A give the groups A and B. A
  // section without a match has no group.
  const sections = [...new Set(rows.map(({ section }) => section))];
  return (
    <>
      <SearchField label="Find a setting" placeholder="Find a setting" value={query} onChange={setQuery} />
      {sections.map((name) => (
        <fieldset key={name}>
          <legend>{name}</legend>
          {rows
            .filter(({ section }) => section === name)
            .map((row) => (
              <SwitchRow key={row.key} row={row} />
            ))}
        </fieldset>
      ))}
      {rows.length === 0 && <Empty text="No setting matches." />}
    </>
  );
}

/**
 * The dialog finds a switch by the text in its `b`. The note stands outside it, so as not to
 * become part of the name.
 */
function SwitchRow({ row: { key, label, line } }: { readonly row: ViewerSettingRow }) {
  const isOn = useViewerStore(({ settings }) => settings[key]);
  return (
    <label className="tick switch-row">
      <input
        type="checkbox"
        role="switch"
        checked={isOn}
        aria-checked={isOn}
        onChange={(event) => setViewerSetting(key, event.target.checked)}
      />
      <span>
        <b>{label}</b>
        {line && <span className="note">{line}</span>}
      </span>
    </label>
  );
}
