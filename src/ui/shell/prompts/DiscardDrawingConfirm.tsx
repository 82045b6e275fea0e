/*
 * Puts a question above the page bar while a request to discard a drawn shape is pending. The
 * request comes from shared state, and the answer goes back there: true only from the "Discard"
 * button, false from "Keep drawing" and Escape.
 */
import "./prompts.css";
import { countText } from "@app/model/wording";
import { answerDiscardConfirm, useDiscardRequest } from "@app/state/discardConfirm";
import { Button } from "@app/widgets/button/Button";
import { useEscape } from "@app/widgets/popup/escape";
import { useFocusReturn } from "@app/widgets/popup/useFocusReturn";
import { useLayoutEffect, useRef } from "react";
import { useSurroundings } from "./promptPlaces";

/** Leaves room for a toast. */
const ABOVE_BAR = 40;

/** Asks before a tool throws away a shape that has points. */
export function DiscardDrawingConfirm() {
  const request = useDiscardRequest();
  return request && <DiscardQuestion points={request.points} />;
}

function DiscardQuestion({ points }: { readonly points: number }) {
  const question = useRef<HTMLDivElement>(null);
  const keep = useRef<HTMLButtonElement>(null);
  const { bar, window } = useSurroundings();
  // Measured from the window's bottom: with a bar at y 868 in a window 900 high, 900 - 868 + 40 =
  // 72 pixels. Without a bar the style sheet alone places it.
  const place = bar && { left: bar.x + bar.width / 2, bottom: window.height - bar.y + ABOVE_BAR };
  useFocusReturn(question);
  // The harmless button gets the focus, so Enter out of habit keeps the drawing.
  useLayoutEffect(() => keep.current?.focus({ preventScroll: true }), []);
  useEscape(true, () => answerDiscardConfirm(false));
  return (
    <div
      ref={question}
      role="alertdialog"
      aria-label="Discard drawing"
      className="pop discard-question"
      style={place ?? undefined}
      // Neither the tools nor the shortcuts may act on the keys that answer it.
      onKeyDown={(event) => event.nativeEvent.stopImmediatePropagation()}
    >
      <p>Discard {countText(points, "point")}?</p>
      <Button ref={keep} onClick={() => answerDiscardConfirm(false)}>
        Keep drawing
      </Button>
      <Button kind="danger" icon="trash" onClick={() => answerDiscardConfirm(true)}>
        Discard
      </Button>
    </div>
  );
}
