import type { Drawing } from "@app/state/drawing/drawing";
import { createContext } from "react";

/** Tells a dialog whose code comes late which drawing was `seen` when it was asked for. */
export const AskedFor = createContext<{ readonly seen: WeakRef<Drawing> | null }>({ seen: null });
