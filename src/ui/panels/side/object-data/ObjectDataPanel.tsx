/*
 * Shows the data of the drawing's objects, the ground size of a selected markup, a map position
 * and application data. A click on the sheet feeds two of these: it picks an object into the
 * shared selectedObject store and sets the position in local state. A click in the list selects
 * through the same store, so sheet and list agree. Leaving the panel clears the selection, and a
 * change of drawing clears the position.
 */
import "./objectData.css";
import { formatPosition, geoStore, groundSizeOf, readingAt } from "@app/measure/geo/geoStore";
import {
  objectDataReading,
  pickObjectAt,
  selectedObject,
  selectObject,
  useObjectData,
} from "@app/measure/geo/objectData";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { goTo } from "@app/state/engine-access/engineCommands";
import { useStore } from "@app/state/useStore";
import { FactRow } from "@app/widgets/Card";
import { SearchField } from "@app/widgets/field/choices";
import { Empty, Notice } from "@app/widgets/notices";
import { Section } from "@app/widgets/Panel";
import { useEscape } from "@app/widgets/popup/escape";
import type { GeoPosition } from "@quorvel/measure/geo/regions/geoRegion";
import {
  filterInspectedObjects,
  type InspectedObject,
  type InspectionResult,
  type PieceInfoRecord,
} from "@quorvel/text/tagging/inspector/inspectedObjects";
import { useEffect, useState } from "react";
import { drawingView } from "./drawingView";

/** What the objects of the drawing tell about themselves, and where on earth it lies. */
export function ObjectDataPanel() {
  const data = useObjectData();
  const selected = useStore(selectedObject, ({ object }) => object);
  const regions = useStore(geoStore, (state) => state.regions);
  const [position, setPosition] = useState<GeoPosition | null>(null);
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  // Passed as the effect itself, so whatever it returns is the cleanup React runs on unmounting.
  useEffect(objectDataReading.follow, []);
  useEffect(() => {
    const view = drawingView();
    const pick = ({ button, clientX, clientY }: PointerEvent) => {
      // Only the main button picks. A point that gives no page coordinates leaves object and
      // position as they were.
      const at = button === 0 ? engineInFront().clientToPdf(clientX, clientY) : null;
      if (!at) return;
      pickObjectAt(at.page - 1, at.x, at.y);
      setPosition(readingAt(at.page - 1, at.x, at.y));
    };
    view?.addEventListener("pointerup", pick);
    return () => {
      view?.removeEventListener("pointerup", pick);
      // The store outlives the panel, so the selection has to be cleared here.
      selectObject(null);
    };
  }, []);
  // Escape is claimed only while an object is selected.
  useEscape(selected !== null, () => selectObject(null));
  // A place on another drawing.
  useEffect(() => onFrontChange(() => setPosition(null)), []);

  if (!isReady) return <Empty text="Open a drawing to see its object data." />;
  // Null means not read yet, unlike a result without objects, so this test must come before data
  // is used.
  if (data === null) return <Empty text="Reading..." />;
  const hasMaps = regions.size > 0;
  // A truncated reading does not prove that there is no data, so the notice is shown instead of
  // this text.
  if (data.objects.length === 0 && data.pieceInfo.length === 0 && !hasMaps && !data.truncated) {
    return <Empty text="No object data in this file." />;
  }
  return (
    <div className="body object-data">
      {data.truncated && <Notice tone="info" text="Only part of this file's object tree was read." />}
      {data.objects.length > 0 && <Objects data={data} selected={selected} />}
      <GroundSize />
      {hasMaps && <Position reading={position} />}
      {data.pieceInfo.length > 0 && <ApplicationData records={data.pieceInfo} />}
    </div>
  );
}

interface ObjectsProps {
  readonly data: InspectionResult;
  readonly selected: InspectedObject | null;
}

function Objects({ data, selected }: ObjectsProps) {
  const [query, setQuery] = useState("");
  const pick = (object: InspectedObject) => {
    selectObject(object);
    // A negative page means the object has none, and the view stays put. Page 0 goes to sheet 1.
    if (object.page >= 0) goTo(object.page + 1);
  };
  return (
    <>
      {selected ? <ObjectDetails object={selected} /> : <p className="quiet">Click an object on the sheet.</p>}
      <SearchField label="Search objects" placeholder="Search objects" value={query} onChange={setQuery} />
      <ul aria-label="Objects with data">
        {filterInspectedObjects(data, query).map((object) => (
          <li key={object.id}>
            <button type="button" className="row" aria-pressed={object === selected} onClick={() => pick(object)}>
              <span className="cut fill">{object.name ?? object.type}</span>
              <span className="quiet cut">{object.layer?.name}</span>
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}

function ObjectDetails({ object }: { readonly object: InspectedObject }) {
  const { name, type, role, layer, page, alt, actualText, properties, attributes } = object;
  // Name, type and layer have a row in any case, with a dash for a missing name or layer. The
  // other rows appear only when there is something to show.
  const rows: (readonly [string, string])[] = [
    ["Name", name ?? "-"],
    ["Type", role ? `${type} (${role})` : type],
    ["Layer", layer?.name ?? "-"],
    ...(page >= 0 ? [["Page", String(page + 1)] as const] : []),
    ...(alt ? [["Alternate text", alt] as const] : []),
    ...(actualText ? [["Actual text", actualText] as const] : []),
    ...properties.map((entry) => [entry.name, entry.value] as const),
    ...attributes.flatMap(({ owner, entries }) =>
      entries.map((entry) => [owner ? `${owner}: ${entry.name}` : entry.name, entry.value] as const),
    ),
    ...(layer?.usage ?? []).map((entry) => [`Layer ${entry.name}`, entry.value] as const),
  ];
  return <Facts rows={rows} />;
}

/**
 * A zero-width space after each dot lets long dotted labels wrap. The place serves as key because
 * labels may repeat.
 */
function Facts({ rows }: { readonly rows: readonly (readonly [string, string])[] }) {
  return (
    <dl>
      {rows.map(([label, value], place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: several rows may have the same name
        <FactRow key={place} label={label.replaceAll(".", ".\u200b")} value={value} />
      ))}
    </dl>
  );
}

/** The true size of the one selected line or shape, where the page is a map. */
function GroundSize() {
  const regions = useStore(geoStore, (state) => state.regions);
  // With none or several selected there is no single size to show.
  const id = useAppStore(({ selection }) => (selection.length === 1 ? selection[0]! : null));
  // The rows follow every change of the markups.
  useAppStore(({ markups }) => markups);
  // Without map regions the markup is not even looked up.
  const markup = id === null || regions.size === 0 ? null : frontDrawing()?.store.get(id);
  const measured = markup && groundSizeOf(markup);
  if (!measured) return null;
  // A measured area marks a closed shape, whose length is then labelled as a perimeter.
  const length = `${shortNumber(measured.length)} m`;
  return (
    <dl>
      <FactRow label={measured.area !== null ? "Ground perimeter" : "Ground length"} value={length} />
      {measured.area !== null && <FactRow label="Ground area" value={`${shortNumber(measured.area)} m²`} />}
    </dl>
  );
}

function Position({ reading }: { readonly reading: GeoPosition | null }) {
  const regions = useStore(geoStore, (state) => state.regions);
  // Collects the gaps of all regions on all pages, leaving out those without one. Only the largest
  // is shown.
  const gaps = [...regions.values()].flat().flatMap(({ pcsmGap }) => (pcsmGap === null ? [] : [pcsmGap.metres]));
  return (
    <Section title="Position">
      {gaps.length > 0 && <p className="quiet">{gapText(Math.max(...gaps))}</p>}
      {reading ? <GeoPositionRows reading={reading} /> : <p className="quiet">Click the map for its position.</p>}
    </Section>
  );
}

function GeoPositionRows({ reading }: { readonly reading: GeoPosition }) {
  const dms = useStore(geoStore, (state) => state.dms);
  const rows = [
    ["Position", formatPosition(reading, dms)],
    ["Grid", gridText(reading)],
    ["System", reading.crs],
  ] as const;
  return <Facts rows={rows} />;
}

function ApplicationData({ records }: { readonly records: readonly PieceInfoRecord[] }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Section title="Application data" open={isOpen} onToggle={() => setIsOpen(!isOpen)}>
      {records.map(({ where, owner, entries }) => {
        // Pages are stored from 0, so 0 reads "Page 1".
        const place = where === "document" ? "File" : `Page ${where + 1}`;
        return (
          <Facts
            key={`${where} ${owner}`}
            rows={[[place, owner], ...entries.map(({ name, value }) => [name, value] as const)]}
          />
        );
      })}
    </Section>
  );
}

/** To 2 decimals, without zeros at the end. */
function shortNumber(value: number): string {
  // 12.50 becomes "12.5" and 3.00 becomes "3", since the way through Number drops the zeros.
  return String(Number(value.toFixed(2)));
}

/** The grid values in the system's own unit, or why there are none. */
function gridText({ east, north, unit, projected }: Omit<GeoPosition, "lat" | "lon" | "crs">): string {
  if (projected === "yes" && east !== null && north !== null) {
    // East and north are held in metres. With a unit of 0.3048 metres, 304.8 reads as 1000.
    const [x, y] = [east, north].map((metres) => shortNumber(metres / unit.toMetre));
    return `${x} E, ${y} N ${unit.name}`;
  }
  return projected === "unsupported" ? "projection not supported" : "geographic";
}

/** How far a map's two ways of being placed lie apart. */
function gapText(metres: number): string {
  // From 10 metres on whole metres are enough: 1234.2 gives "1,234", while 3.14 gives "3.1".
  const distance = metres >= 10 ? Math.round(metres).toLocaleString("en-GB") : metres.toFixed(1);
  return `Matrix and points differ by ${distance} m; points used`;
}
