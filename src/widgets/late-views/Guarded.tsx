import { showToast } from "@app/state/app-store/toasts";
import { Children, Component, type ReactNode } from "react";

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;

interface GuardedProps {
  readonly children: ReactNode;
}

/**
 * Keeps a failure of one view to itself: the drawing and all other views stay. The view comes back by itself, each time
 * after a longer pause. From the second time on the person is told, and needn't wait.
 */
export class Guarded extends Component<GuardedProps, { readonly hasFailed: boolean }> {
  override state = { hasFailed: false };
  #pauseMs = FIRST_PAUSE_MS;
  #pause: ReturnType<typeof setTimeout> | undefined;

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(): void {
    const tryAgain = () => {
      clearTimeout(this.#pause);
      this.setState({ hasFailed: false });
    };
    if (this.#pauseMs > FIRST_PAUSE_MS) {
      showToast("Showing a part of the window failed.", "error", { label: "Try again", run: tryAgain });
    }
    this.#pause = setTimeout(tryAgain, this.#pauseMs);
    this.#pauseMs = Math.min(2 * this.#pauseMs, LONGEST_PAUSE_MS);
  }

  override componentWillUnmount(): void {
    clearTimeout(this.#pause);
  }

  override render(): ReactNode {
    return this.state.hasFailed ? null : this.props.children;
  }
}

/** Guards each of these views alone, for as long as it is there. */
export function EachGuarded({ children }: GuardedProps): ReactNode {
  return Children.map(children, (view) => view && <Guarded>{view}</Guarded>);
}
