/*
 * Offers stamps under four tabs and puts the chosen one into the app store as the subject, then
 * switches to the stamp tool. Preset, dynamic and custom stamps all go through takeStamp. The
 * subject also decides which tab is open at first and which preset looks pressed. Closing the left
 * panel gives the tool up again.
 */
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { stampStatuses } from "@app/commands/tool-choice/styleOffers";
import { DYNAMIC_STAMP_PREFIX } from "@app/model/stamps/builtInStamps";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import { Button } from "@app/widgets/button/Button";
import { SearchField } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Empty } from "@app/widgets/notices";
import { type Tab, Tabs } from "@app/widgets/Tabs";
import { useEffect, useState } from "react";
import { DynamicStampList } from "../../stamps/DynamicStampList";
import { ImageStampForm } from "../../stamps/ImageStampForm";

const MAX_STAMP_TEXT = 60;

type StampTab = "preset" | "dynamic" | "image" | "custom";

const TABS: readonly Tab<StampTab>[] = [
  { id: "preset", label: "Preset" },
  { id: "dynamic", label: "Dynamic" },
  { id: "image", label: "Image" },
  { id: "custom", label: "Custom" },
];

/** Picks what the stamp tool places. */
export function StampsPanel() {
  const subject = useAppStore((state) => state.subject);
  // Read once on mounting; a subject chosen later does not switch the tab.
  const [tab, setTab] = useState(() => tabOfSubject(subject));
  // The effect only returns putStampAway, so React runs it as the cleanup on unmounting and not at
  // the start.
  useEffect(() => putStampAway, []);
  return (
    <div className="body stamps">
      <Tabs label="Kinds of stamps" tabs={TABS} chosen={tab} onChoose={setTab} />
      {tab === "preset" && <PresetStamps chosen={subject} />}
      {tab === "dynamic" && <DynamicStampList chosen={subject} onPick={takeStamp} />}
      {tab === "image" && <ImageStampForm />}
      {tab === "custom" && <CustomStamp />}
    </div>
  );
}

function tabOfSubject(subject: string): StampTab {
  if (subject.startsWith(DYNAMIC_STAMP_PREFIX)) return "dynamic";
  // No subject yet opens the presets. Text that is neither dynamic nor among the presets counts as
  // the user's own words.
  return subject === "" || stampStatuses.includes(subject) ? "preset" : "custom";
}

/** Once the panel is closed, nobody sees what the next click would stamp. */
function putStampAway(): void {
  const { tool, panels } = appStore.get();
  // Showing another left panel also unmounts this one, but panels.left is then not null and the
  // stamp tool stays.
  if (tool === "stamp" && panels.left === null) chooseTool("select");
}

/** The next click on the sheet places this stamp. */
function takeStamp(subject: string): void {
  // The subject is in place before the tool is chosen, and no saved tool stays marked as active
  // beside it.
  appStore.set({ subject, activeSavedTool: null });
  chooseTool("stamp");
}

function PresetStamps({ chosen }: { readonly chosen: string }) {
  const [query, setQuery] = useState("");
  // An empty query is part of every name, so all presets show.
  const wanted = query.trim().toLowerCase();
  const found = stampStatuses.filter((name) => name.toLowerCase().includes(wanted));
  return (
    <>
      <SearchField label="Find a stamp" placeholder="Find a stamp" value={query} onChange={setQuery} />
      {found.length === 0 && <Empty text="No stamp matches. Switch to Custom to make one with your own words." />}
      <ul className="stamp-tiles">
        {found.map((name) => (
          <li key={name}>
            <button type="button" aria-pressed={name === chosen} onClick={() => takeStamp(name)}>
              {name}
            </button>
          </li>
        ))}
      </ul>
      <p className="quiet">Pick a stamp, then click the sheet to place it.</p>
    </>
  );
}

/** The words stay while other stamps, or another panel, are shown. */
const customStamp = new Store({ text: "" });

function CustomStamp() {
  const { text } = useStore(customStamp, (state) => state);
  const words = text.trim();
  return (
    <Form
      onSubmit={() => {
        // Spreading cuts by code points, so the limit of 60 never splits a surrogate pair, as
        // slicing the string itself could.
        if (words) takeStamp([...words].slice(0, MAX_STAMP_TEXT).join(""));
      }}
    >
      <Field label="Stamp text">
        <input
          className="input"
          placeholder="Checked on site"
          value={text}
          onChange={(event) => customStamp.set({ text: event.target.value })}
        />
      </Field>
      <Button kind="primary" submits disabled={!words}>
        Use this stamp
      </Button>
    </Form>
  );
}
