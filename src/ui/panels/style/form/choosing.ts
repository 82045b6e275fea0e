import { type RefObject, useEffect, useEffectEvent } from "react";

/**
 * Tells what was chosen with a slider or the system's colour chooser once it is let go. React's own event also comes for
 * every value on the way there, and each of them would be a step to undo.
 */
export function useChosen(input: RefObject<HTMLInputElement | null>, onChosen: (value: string) => void): void {
  const tell = useEffectEvent(onChosen);
  useEffect(() => {
    const element = input.current!;
    const onChange = () => tell(element.value);
    element.addEventListener("change", onChange);
    return () => element.removeEventListener("change", onChange);
  }, [input]);
}
