import { showToast } from "@app/state/app-store";
import { Component, type ReactNode } from "react";

const PAUSE_MS = 1000;

interface GuardedProps {
  readonly children: ReactNode;
}

/**
 * Keeps a failure of one view to itself: the drawing and all other views stay. The first time the view comes back by
 * itself; then the person decides.
 */
export class Guarded extends Component<GuardedProps, { readonly hasFailed: boolean }> {
  override state = { hasFailed: false };
  #hasFailedBefore = false;
  #pause: ReturnType<typeof setTimeout> | undefined;

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(): void {
    const tryAgain = () => this.setState({ hasFailed: false });
    if (this.#hasFailedBefore) {
      showToast("Showing a part of the window failed.", "error", { label: "Try again", run: tryAgain });
    } else this.#pause = setTimeout(tryAgain, PAUSE_MS);
    this.#hasFailedBefore = true;
  }

  override componentWillUnmount(): void {
    clearTimeout(this.#pause);
  }

  override render(): ReactNode {
    return this.state.hasFailed ? null : this.props.children;
  }
}
