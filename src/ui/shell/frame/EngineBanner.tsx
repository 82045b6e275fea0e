import { useAppStore } from "@app/state/app-store/useAppStore";
import { EngineNotice } from "./slots";

/** Shows while the engine lacks a part. */
export function EngineBanner() {
  const isWhole = useAppStore(({ engine }) => engine.parts.every(({ ready }) => ready));
  if (isWhole) return null;
  return (
    <div className="engine-banner">
      <EngineNotice />
    </div>
  );
}
