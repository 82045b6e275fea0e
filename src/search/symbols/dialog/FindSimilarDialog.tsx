/*
 * Draws the panel in which a person boxes a symbol, sets how to search, and answers the hits
 * before they become a count. The parts read a shared store and write back to it, so the sheets
 * and this panel show the same hits. A symbol must be picked before the search can start, a search
 * must have ended with hits before the list appears, and one hit must be accepted before anything
 * can be added.
 */
import "./findSimilar.css";
import { FloatGrip } from "@app/measure/floating/FloatSlot";
import { type PageScope, pageScopeLabels } from "@app/model/measuring/rules/pageScopes";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { CardHead } from "@app/widgets/Card";
import { ChosenSheets } from "@app/widgets/dialog-shell/ChosenSheets";
import { useNumberedRange } from "@app/widgets/dialog-shell/useNumberedRange";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { FieldRow } from "@app/widgets/field/FieldRow";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import { useEffect } from "react";
import { addToCount } from "./addToCount";
import { findCopies, pagesToSearch } from "./findCopies";
import {
  cancelSearch,
  changeSettings,
  closeFindSimilar,
  findSimilarStore,
  type HitState,
  type SymbolHit,
  setHits,
} from "./findSimilarStore";
import { MAX_SHOWN } from "./SymbolLayer";

const MAX_NAME_LENGTH = 40;

const scopes = (Object.keys(pageScopeLabels) as PageScope[]).map((value) => ({ value, label: pageScopeLabels[value] }));

/** Boxes a symbol, finds its copies, and adds those that the person accepts to a count. */
export function FindSimilarDialog() {
  // Null until a search has gone through, and then no result is shown; an empty result still reads
  // "0 found", without a list.
  const found = useStore(findSimilarStore, (state) => state.found);
  // Who came by keyboard is at the drawing, and doesn't see what has opened over it.
  useEffect(() => announceLive("Find similar: box a symbol to find its copies."), []);
  return (
    <section className="find-similar" aria-label="Find similar">
      <CardHead icon="findSimilar" title="Find similar">
        <BarButton icon="close" label="Close" onClick={closeFindSimilar} />
        <FloatGrip />
      </CardHead>
      <div className="body">
        <SearchFields />
        {found && (
          <p role="status" className="quiet">
            {found.hits.length} found
          </p>
        )}
        {found && found.hits.length > 0 && <Hits hits={found.hits} />}
      </div>
    </section>
  );
}

function SearchFields() {
  const settings = useStore(findSimilarStore, (state) => state.settings);
  const isPicking = useStore(findSimilarStore, (state) => state.isPicking);
  const picked = useStore(findSimilarStore, (state) => state.picked);
  // The controller of the running search, or null. While it is there, Cancel takes the place of
  // Find, so no second search starts from here.
  const search = useStore(findSimilarStore, (state) => state.search);
  // A progress element without a max runs from 0 to 1.
  const progress = useStore(findSimilarStore, (state) => state.progress);
  const page = useAppStore((state) => state.page);
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  // The slider works in whole percents and the store in fractions. Without the rounding 0.57 * 100
  // would come out as 56.99999999999999.
  const percent = Math.round(settings.threshold * 100);
  const rangeField = useNumberedRange(settings.range, (range) => changeSettings({ range }));
  return (
    <>
      <button
        type="button"
        className="btn"
        aria-pressed={isPicking}
        onClick={() => findSimilarStore.set({ isPicking: !isPicking })}
      >
        {picked ? "Box again" : "Box a symbol"}
      </button>
      <FieldRow label="Search in">
        <Choice
          label="Search in"
          value={settings.scope}
          choices={scopes}
          onChange={(scope) => changeSettings({ scope })}
        />
      </FieldRow>
      {settings.scope === "pages" && (
        <FieldRow label="Page range">
          <input className="input" aria-label="Page range" placeholder="2-5" {...rangeField} />
          <ChosenSheets pages={pagesToSearch(settings, page, pageCount)} />
        </FieldRow>
      )}
      <FieldRow label={`Match ${percent}%`}>
        <input
          type="range"
          min={50}
          max={99}
          value={percent}
          aria-label="Match threshold"
          aria-valuetext={`Match ${percent}%`}
          title="How close a copy must be"
          onChange={(event) => changeSettings({ threshold: Number(event.target.value) / 100 })}
        />
      </FieldRow>
      <CheckRow
        label="Turned and flipped"
        value={settings.rotations}
        onChange={(rotations) => changeSettings({ rotations })}
      />
      {search ? (
        <div className="line">
          <progress aria-label="Find similar progress" value={progress} />
          <Button onClick={cancelSearch}>Cancel</Button>
        </div>
      ) : (
        <Button kind="primary" disabled={!picked} onClick={() => void findCopies()}>
          Find
        </Button>
      )}
    </>
  );
}

function Hits({ hits }: { readonly hits: readonly SymbolHit[] }) {
  // Null shows all hits, an empty text those without a tag, and another text the hits with just
  // that tag.
  const tag = useStore(findSimilarStore, (state) => state.tag);
  const group = useStore(findSimilarStore, ({ settings }) => settings.group);
  const shown = hits.filter((hit) => tag === null || (hit.tag ?? "") === tag);
  // Counted over all hits, not only those of the chosen tag, since adding takes the accepted ones
  // whatever their tag.
  const accepted = hits.filter(({ state }) => state === "accepted").length;
  // Makes a new list, with new objects for the hits that change, and leaves the rest as they are.
  // Accept all goes by the tag filter but not by the row limit: with 400 pending hits under the
  // chosen tag, 300 get a row and all 400 are accepted. Hits that were rejected stay so.
  const change = (next: HitState, which: (hit: SymbolHit) => boolean) =>
    setHits(hits.map((hit) => (which(hit) ? { ...hit, state: next } : hit)));
  return (
    <>
      <div className="line">
        <Choice
          label="Tag"
          value={tag === null ? ALL_TAGS : tag}
          choices={tagChoices(hits)}
          onChange={(chosen) => findSimilarStore.set({ tag: chosen === ALL_TAGS ? null : chosen })}
        />
        <Button onClick={() => change("accepted", (hit) => hit.state === "pending" && shown.includes(hit))}>
          Accept all
        </Button>
      </div>
      <ul aria-label="Found symbols">
        {shown.slice(0, MAX_SHOWN).map((hit) => (
          <HitRow key={hit.id} hit={hit} onChange={(next) => change(next, ({ id }) => id === hit.id)} />
        ))}
      </ul>
      <Field label="Count name">
        <input
          className="input"
          placeholder="Count name"
          maxLength={MAX_NAME_LENGTH}
          value={group}
          onChange={(event) => changeSettings({ group: event.target.value })}
        />
      </Field>
      <Button kind="primary" disabled={accepted === 0} onClick={addToCount}>
        {`Add ${accepted}`}
      </Button>
    </>
  );
}

/** No tag holds a blank. */
const ALL_TAGS = " ";

/**
 * Tags in the order of their first hit, with their counts. Hits tagged A, none, A give "All tags",
 * "A (2)" and "No tag (1)". The value for no tag is an empty text, which the filter in Hits relies
 * on.
 */
function tagChoices(hits: readonly SymbolHit[]) {
  const counts = new Map<string, number>();
  for (const { tag } of hits) counts.set(tag ?? "", (counts.get(tag ?? "") ?? 0) + 1);
  const tags = [...counts].map(([value, count]) => ({ value, label: `${value || "No tag"} (${count})` }));
  return [{ value: ALL_TAGS, label: "All tags" }, ...tags];
}

interface HitRowProps {
  readonly hit: SymbolHit;
  readonly onChange: (state: HitState) => void;
}

function HitRow({ hit, onChange }: HitRowProps) {
  const { page, tag, score, state } = hit;
  // Both buttons set their own state, so a second press on Accept leaves the hit accepted, and the
  // other button turns it over.
  const answer = (label: string, icon: "check" | "close", own: HitState) => (
    <BarButton icon={icon} label={label} small pressed={state === own} onClick={() => onChange(own)} />
  );
  return (
    <li data-state={state}>
      <span>p{page + 1}</span>
      <span className="cut" title={tag ?? undefined}>
        {tag ?? "-"}
      </span>
      <span className="score">{Math.round(score * 100)}%</span>
      {answer("Accept", "check", "accepted")}
      {answer("Reject", "close", "rejected")}
    </li>
  );
}
