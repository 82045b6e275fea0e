/*
 * Shows the prompts and point marks that lie over the drawing while two sheets are joined at a
 * matchline or a length is carried on to the next sheet. What appears follows from the measure
 * store: picks in progress bring up the join prompt, which takes precedence over an offer to
 * continue, and the mark is drawn beside either. A press on a sheet goes through `pickJoinPoint`
 * to `addJoinPick`, whose change of the store brings the next step or ends the prompt. An effect
 * here also renames the markers when joins, page facts or markups change.
 */
import "./matchlines.css";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { useMeasureStore, usePagePanelStore } from "@app/state/panel-stores/hooks";
import type { ContinueOffer, PagePoint } from "@app/state/panel-stores/measureStore";
import { Button } from "@app/widgets/button/Button";
import { useEscape } from "@app/widgets/popup/escape";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import type { Point } from "@quorvel/core/geometry/geometry";
import { useEffect } from "react";
import { useSheetPick } from "../floating/useSheetPick";
import { continueRun, dropContinueOffer, followMouse } from "./continuing";
import { addJoinPick, cancelJoinSheets, pickJoinPoint, renumberMatchlines } from "./joinSheets";

/** Markups have colours of their own, whatever the interface looks like. */
const PICK_COLOUR = "#0a6cff";
const CONTINUE_COLOUR = "#e11d48";

/**
 * Indexed by the number of points already picked, so the order has to agree with what
 * `addJoinPick` accepts. With two picks made, the prompt reads "3 of 4" and shows `STEPS[2]`, the
 * one that sends the person to the other sheet.
 */
const STEPS = [
  "Click the first point on this sheet's matchline",
  "Click the second point on this sheet's matchline",
  "Go to the other sheet and click the first point on its matchline",
  "Click the second point on the other sheet's matchline",
];

/** What joining sheets, and going on with a length on the next sheet, ask and show over the drawing. */
export function MatchlineOverlay() {
  const picks = useMeasureStore(({ joinPick }) => joinPick);
  const offer = useMeasureStore(({ continueOffer }) => continueOffer);
  const mark = useMeasureStore(({ continueMark }) => continueMark);
  const joins = useMeasureStore((state) => state.joins);
  const facts = usePagePanelStore((state) => state.facts);
  const markups = useAppStore((state) => state.markups);
  // biome-ignore lint/correctness/useExhaustiveDependencies: those of inserted pages come last
  useEffect(() => renumberMatchlines(joins, facts), [joins, facts, markups]);
  return (
    <>
      {picks ? <JoinSheetsPrompt picks={picks} /> : offer && <ContinueRunPrompt offer={offer} />}
      {mark && (
        <PointMarks points={[mark]}>
          {({ x, y }) => (
            <circle data-testid="continue-mark" cx={x} cy={y} r={9} stroke={CONTINUE_COLOUR} strokeDasharray="4 3" />
          )}
        </PointMarks>
      )}
    </>
  );
}

function JoinSheetsPrompt({ picks }: { readonly picks: readonly PagePoint[] }) {
  useEscape(true, cancelJoinSheets);
  useSheetPick(true, (event) => {
    const pick = pickJoinPoint(event);
    if (pick) addJoinPick(pick);
  });
  useEffect(() => {
    // The element is held from the start of the effect, so the clean-up takes the class off the
    // same element even if another engine is in front by then.
    const sheets = engineInFront().engineHandles()?.viewer.element;
    sheets?.classList.add("picking-points");
    return () => sheets?.classList.remove("picking-points");
  }, []);
  return (
    <>
      <section className="pop float-bar matchline-bar" aria-label="Join sheets at matchline">
        <p role="status" data-testid="matchline-prompt">
          {picks.length + 1} of 4: {STEPS[picks.length]}
        </p>
        <Button onClick={cancelJoinSheets}>Cancel</Button>
      </section>
      <PointMarks points={picks}>
        {({ x, y }) => <circle data-testid="matchline-point" cx={x} cy={y} r={5} stroke={PICK_COLOUR} />}
      </PointMarks>
    </>
  );
}

function ContinueRunPrompt({ offer }: { readonly offer: ContinueOffer }) {
  useEscape(true, dropContinueOffer);
  // `followMouse` returns its own clean-up, so it listens as long as the prompt stands. It has to
  // run before Continue is pressed, because the click that is later made on the sheet carries the
  // pointer id noted here.
  useEffect(followMouse, []);
  return (
    <div role="dialog" className="pop float-bar matchline-bar" aria-label="Continue the run">
      <p>This length ends at a matchline.</p>
      <Button kind="primary" onClick={() => continueRun(offer)}>
        Continue on sheet {offer.toPage}
      </Button>
      <Button label="Dismiss" onClick={dropContinueOffer}>
        Not now
      </Button>
    </div>
  );
}

interface PointMarksProps {
  readonly points: readonly PagePoint[];
  readonly children: (at: Point) => React.ReactNode;
}

/** Marks points of the sheets, for as long as their sheets are in view. */
function PointMarks({ points, children }: PointMarksProps) {
  const [layer, shown] = useOnSheet(points.length > 0, {
    measure: (origin) =>
      points.flatMap(({ page, p }) => {
        // Pages count from 1 in a pick and from 0 in the engine. A point without a place on the
        // screen is dropped, and the others become relative to the layer's origin.
        const at = engineInFront().pdfToClient(page - 1, p.x, p.y);
        return at ? [{ x: at.x - origin.x, y: at.y - origin.y }] : [];
      }),
    keyOf: (places) => halfPixels(...places.flatMap(({ x, y }) => [x, y])),
  });
  return (
    <div ref={layer} className="matchline-layer" aria-hidden="true">
      <svg aria-hidden="true">
        {shown?.map((at, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: points are only added at the end
          <g key={index}>{children(at)}</g>
        ))}
      </svg>
    </div>
  );
}
