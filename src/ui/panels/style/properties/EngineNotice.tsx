/*
 * Builds one warning from the engine parts that aren't ready, and shows nothing when all of them
 * are.
 */
import type { EnginePart } from "@app/state/app-store/appState";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { Notice } from "@app/widgets/notices";

const TEXT_PART = "@quorvel-engine/text";

/** Tells which parts of the engine are missing, and what waits for them. */
export function EngineNotice() {
  const text = useAppStore(({ engine }) => missingPartsText(engine.parts));
  return text ? <Notice tone="warn" text={text} /> : null;
}

export function missingPartsText(parts: readonly Pick<EnginePart, "name" | "ready">[]): string {
  const missing = parts.filter(({ ready }) => !ready).map(({ name }) => name);
  if (missing.length === 0) return "";
  const others = missing.filter((name) => name !== TEXT_PART);
  // The text part is named last. It also decides the sentence that follows: search alone is said
  // to wait only if nothing else is missing. With text and a part x missing, the list reads "x,
  // text" and the sentence is the one about markup.
  const names = [...others, ...missing.filter((name) => name === TEXT_PART)];
  const waiting =
    others.length > 0
      ? "Markup, measuring and saving wait for these packages to be integrated."
      : "Text search waits for this package.";
  return `Engine package not ready: ${names.map((name) => name.replace("@quorvel-engine/", "")).join(", ")}. ${waiting}`;
}
