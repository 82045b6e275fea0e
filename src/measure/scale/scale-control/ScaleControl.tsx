/*
 * Shows the scale that holds at the moment as a button and opens the menu in which it is changed.
 * The facts come from `useScaleFacts`, and a text of null means that the drawing's scales aren't
 * read yet; the last known facts then fill the space. The popup keeps the latest reading of the
 * form, so that leaving it can apply a finished scale. A note with a way to calibrate appears
 * beside the button when the facts ask for it.
 */
import "./scaleControl.css";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { scaleRatioText } from "@app/model/measuring/quantity-units/scaleRatios";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { closePopup, togglePopup, useIsPopupOpen } from "@app/state/namedPopup";
import { useOfDrawing } from "@app/state/useOfDrawing";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Icon } from "@app/widgets/Icon";
import { Popup, type PopupAnchor } from "@app/widgets/popup/Popup";
import { useEffect, useRef, useState } from "react";
import type { TypedScale } from "./CustomScaleForm";
import { applyScale, ScaleMenu } from "./ScaleMenu";
import { type ScaleFacts, useScaleFacts } from "./useScaleFacts";

/** Other views open the menu by this name. */
export const SCALE_POPUP = "scale";

/**
 * Used for comparison too: a page counts as unset when its text equals this one.
 */
const NO_SCALE = scaleRatioText(null);

/** The scale that holds at the moment, and the menu in which it is set. */
export function ScaleControl() {
  const button = useRef<HTMLButtonElement>(null);
  const isOpen = useIsPopupOpen(SCALE_POPUP);
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const facts = useOfDrawing(useScaleFacts());
  const lastKnown = useLastKnown(facts);
  if (!facts?.isWanted) return null;
  // While this is true, the face, the viewport count and the note come from the last known facts.
  // The label, the popup and the disabled state still go by the current ones, so an old scale
  // isn't passed off as this drawing's.
  const isUnread = facts.text === null;
  // Keeps its room out of sight, or all tools after it would move there and back.
  const { text, viewports, isMissing, needsNote } = (isUnread && lastKnown) || facts;
  const isUnset = text === NO_SCALE;
  return (
    <>
      <i className="divider" />
      <span
        className="scale-control"
        data-help="scale"
        data-missing={isMissing || undefined}
        data-unread={isUnread || undefined}
      >
        <BarButton
          ref={button}
          label={labelOf(facts.text)}
          help={isUnset ? "Set scale" : "Scale"}
          word={isUnset ? undefined : "Scale"}
          face={
            text && (
              <>
                {text}
                {viewports.length > 0 && (
                  <span
                    className="viewport-count"
                    title="Viewports on this page"
                    data-count={` +${viewports.length}`}
                  />
                )}
              </>
            )
          }
          opens={isOpen}
          disabled={!isReady || !facts.isRead}
          onClick={() => togglePopup(SCALE_POPUP)}
        />
      </span>
      {isOpen && <ScalePopup anchor={button} facts={facts} />}
      {needsNote && <NoScaleNote />}
    </>
  );
}

interface ScalePopupProps {
  /**
   * The ref of the button, by which the popup is placed.
   */
  readonly anchor: PopupAnchor;
  readonly facts: ScaleFacts;
}

function ScalePopup({ anchor, facts }: ScalePopupProps) {
  // Null until something is typed; before that, the popup gets no `onLeave`, so merely looking at
  // the menu applies nothing.
  const [typed, setTyped] = useState<TypedScale | null>(null);
  /** What can't be read stays there with its reason. */
  const leave = ({ scale, problem }: TypedScale) => {
    // A readable scale is applied. With neither a scale nor a problem, as for an unfinished entry,
    // the popup simply closes.
    if (scale) applyScale(scale);
    else if (!problem) closePopup();
  };
  return (
    <Popup
      anchor={anchor}
      label={`Scale for page ${facts.page}`}
      onClose={closePopup}
      onLeave={typed ? () => leave(typed) : undefined}
      className="scale-menu"
    >
      <ScaleMenu {...facts} onType={setTyped} />
    </Popup>
  );
}

/** What was told before this drawing's own scales are read. */
function useLastKnown(facts: ScaleFacts | undefined): ScaleFacts | null {
  // Kept in a ref, since remembering the facts needs no further render. It is written after
  // rendering and skips facts without a text, so a drawing that is still being read doesn't wipe
  // out the previous value. Before any scale has been read it is null.
  const last = useRef<ScaleFacts>(null);
  useEffect(() => {
    if (facts && facts.text !== null) last.current = facts;
  }, [facts]);
  return last.current;
}

/**
 * Tells apart what isn't read yet from a page without a scale: null gives plain "Scale", and
 * "1:50" gives "Scale: 1:50. Change scale".
 */
function labelOf(text: string | null): string {
  if (text === null) return "Scale";
  return text === NO_SCALE ? "No scale. Set scale" : `Scale: ${text}. Change scale`;
}

const NOTE_HELP = "This page has no scale, so values read at 1:1 (1 mm on the sheet is 1 mm). Calibrate sets one.";

/** Says why measurements read as they do, with the way out. */
export function NoScaleNote() {
  return (
    <span className="no-scale" title={NOTE_HELP}>
      <Icon name="warning" size={14} />
      No scale set
      <Button kind="link" label="Calibrate, no scale set" onClick={() => chooseTool("calibrate")}>
        Calibrate
      </Button>
    </span>
  );
}
