/*
 * Offers a colour and a line width, filled from currentLook on each render, and passes a chosen
 * value to changeLook with just that one property set. The inputs are uncontrolled: effects write
 * new values in, and a native change listener carries choices out.
 */
import { parseHexColour, toHexColour } from "@quorvel/core/geometry";
import { type ComponentProps, useEffect, useRef } from "react";
import { changeLook, currentLook } from "./edits";
import type { OpenDrawing } from "./openDrawing";

/** The look of the selected markups, or of the next one. */
export function LookFields({ drawing }: { readonly drawing: OpenDrawing }) {
  const look = currentLook(drawing);
  return (
    <div>
      <ChosenField
        type="color"
        label="Colour"
        value={look ? toHexColour(look.colour) : "#000000"}
        choose={(value) => changeLook(drawing, { colour: parseHexColour(value)! })}
      />
      <ChosenField
        type="number"
        label="Line width"
        min={0}
        max={50}
        step={0.5}
        value={String(look?.strokeWidth ?? 1)}
        choose={(value) => changeLook(drawing, { strokeWidth: Number(value) })}
      />
    </div>
  );
}

interface ChosenFieldProps extends ComponentProps<"input"> {
  readonly label: string;
  readonly value: string;
  readonly choose: (value: string) => void;
}

/** Tells of a value once it is chosen, as the browser does; React would tell of every one that is tried. */
function ChosenField({ label, value, choose, ...rest }: ChosenFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  // defaultValue no longer alters a field that has been edited, so a new value must be written to
  // the element itself.
  useEffect(() => {
    field.current!.value = value;
  }, [value]);
  // Without a dependency list this runs after every render, so the listener holds the latest
  // choose and value.
  useEffect(() => {
    const input = field.current!;
    const onChange = () => {
      // An empty or invalid entry, such as 60 with a max of 50, goes back to the last value.
      if (input.value && input.checkValidity()) choose(input.value);
      else input.value = value;
    };
    input.addEventListener("change", onChange);
    return () => input.removeEventListener("change", onChange);
  });
  return <input ref={field} title={label} aria-label={label} defaultValue={value} {...rest} />;
}
