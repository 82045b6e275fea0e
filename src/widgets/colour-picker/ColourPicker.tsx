import "./colourPicker.css";
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useId, useRef, useState } from "react";
import { drawColourWheel, type Hsv, hexToHsv, hsvToHex, WHEEL_PIXELS, wheelPoint } from "./colourWheel";
import { HexField } from "./HexField";
import { Swatch } from "./Swatch";

export const COMMON_COLOURS: readonly string[] = [
  ...["#ffffff", "#cecfd2", "#1f1f21", "#111827", "#000000"],
  ...["#0f67e0", "#4991f3", "#22c55e", "#f97316", "#ef4444"],
];

interface ColourPickerProps {
  /** What the colour is for. */
  readonly label: string;
  readonly value: string;
  readonly recent: readonly string[];
  /** Shows a colour while it is still being chosen. */
  readonly onPreview: (colour: string) => void;
  readonly onCommit: (colour: string) => void;
}

/** Below it, a colour chosen on the wheel would hardly differ from black. */
const LEAST_BRIGHTNESS = 0.15;

/** Keys on the wheel, and what they add. With Shift it is three times as much. */
const WHEEL_KEYS: { readonly [key: string]: { readonly hue?: number; readonly saturation?: number } } = {
  ArrowRight: { hue: 5 },
  ArrowLeft: { hue: -5 },
  ArrowUp: { saturation: 0.05 },
  ArrowDown: { saturation: -0.05 },
};

const chosenAs = (value: string) => ({ ...hexToHsv(value), value, sent: value, isPreview: false });

export function ColourPicker({ label, value, recent, onPreview, onCommit }: ColourPickerProps) {
  const headingId = useId();
  /** With the last colour that was sent out: the value that comes back for it must not move the knob. */
  const [chosen, setChosen] = useState(() => chosenAs(value));
  if (chosen.value !== value) setChosen(value === chosen.sent ? { ...chosen, value } : chosenAs(value));

  const send = (change: Partial<Hsv>, isPreview = false) => {
    const next = { ...chosen, ...change };
    const sent = hsvToHex(next);
    setChosen({ ...next, sent, isPreview });
    if (isPreview) onPreview(sent);
    else onCommit(sent);
  };
  /** The Tab key is let go here, too, by those who only pass. */
  const commitLast = () => {
    if (!chosen.isPreview) return;
    setChosen({ ...chosen, isPreview: false });
    onCommit(chosen.sent);
  };
  const swatches = (colours: readonly string[], name: string) => (
    <div className="swatches">
      {colours.map((colour) => (
        <Swatch
          key={colour}
          colour={colour}
          label={`${name} ${colour}`}
          help={colour}
          pressed={colour === value}
          onPick={() => onCommit(colour)}
        />
      ))}
    </div>
  );
  const shownValue = Math.round(chosen.brightness * 100);
  const track = { "--from": "#000000", "--to": hsvToHex({ ...chosen, brightness: 1 }) } as CSSProperties;
  return (
    <section className="colour-picker" aria-labelledby={headingId}>
      <h3 id={headingId}>{label}</h3>
      <p className="quiet">Common</p>
      {swatches(COMMON_COLOURS, "Common colour")}
      <ColourWheel
        colour={chosen}
        onPreview={(hsv) => send(hsv, true)}
        onCommit={(hsv) => send(hsv)}
        onCommitLast={commitLast}
      />
      <label>
        <span className="quiet">Brightness</span>
        <input
          type="range"
          min={0}
          max={100}
          value={shownValue}
          aria-label="Brightness"
          style={track}
          onChange={(event) => send({ brightness: Number(event.target.value) / 100 }, true)}
          onPointerUp={commitLast}
          onKeyUp={commitLast}
          onBlur={commitLast}
        />
      </label>
      <div className="current">
        <Swatch colour={value} label={value} />
        <HexField value={value} label="Colour code" onCommit={onCommit} />
      </div>
      {recent.length > 0 && (
        <>
          <p className="quiet">Recent</p>
          {swatches(recent, "Recent colour")}
        </>
      )}
    </section>
  );
}

interface ColourWheelProps {
  readonly colour: Hsv;
  readonly onPreview: (change: Partial<Hsv>) => void;
  readonly onCommit: (change: Partial<Hsv>) => void;
  readonly onCommitLast: () => void;
}

function ColourWheel({ colour, onPreview, onCommit, onCommitLast }: ColourWheelProps) {
  const isPressed = useRef(false);
  const { hue, saturation, brightness } = colour;
  const angle = (hue * Math.PI) / 180;

  const colourUnder = ({ currentTarget, clientX, clientY }: PointerEvent): Partial<Hsv> => {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    const at = wheelPoint(clientX - left - width / 2, clientY - top - height / 2, width / 2);
    return {
      hue: at.hue,
      saturation: Math.min(1, at.distance),
      brightness: brightness < LEAST_BRIGHTNESS ? 1 : brightness,
    };
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = Object.hasOwn(WHEEL_KEYS, event.key) ? WHEEL_KEYS[event.key]! : null;
    if (!step) return;
    event.preventDefault();
    const times = event.shiftKey ? 3 : 1;
    onCommit({
      hue: (hue + (step.hue ?? 0) * times + 360) % 360,
      saturation: Math.min(1, Math.max(0, saturation + (step.saturation ?? 0) * times)),
    });
  };
  return (
    <div
      className="wheel"
      role="slider"
      tabIndex={0}
      aria-label="Colour wheel: drag to choose a colour"
      aria-valuemin={0}
      aria-valuemax={359}
      aria-valuenow={Math.round(hue) % 360}
      aria-valuetext={`Hue ${Math.round(hue)} degrees, saturation ${Math.round(saturation * 100)} percent`}
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId);
        isPressed.current = true;
        onPreview(colourUnder(event));
      }}
      onPointerMove={(event) => {
        if (isPressed.current) onPreview(colourUnder(event));
      }}
      onPointerUp={(event) => {
        if (!isPressed.current) return;
        isPressed.current = false;
        onCommit(colourUnder(event));
      }}
      onPointerCancel={() => {
        if (!isPressed.current) return;
        isPressed.current = false;
        onCommitLast();
      }}
      onKeyDown={onKeyDown}
    >
      <canvas ref={paintOnce} width={WHEEL_PIXELS} height={WHEEL_PIXELS} />
      <i
        style={{
          left: `${50 + 50 * saturation * Math.cos(angle)}%`,
          top: `${50 + 50 * saturation * Math.sin(angle)}%`,
          background: hsvToHex({ hue, saturation, brightness: 1 }),
        }}
      />
    </div>
  );
}

function paintOnce(canvas: HTMLCanvasElement | null): void {
  if (canvas) drawColourWheel(canvas);
}
