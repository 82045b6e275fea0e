/** Which script a page began with; the worker keeps the files of that build for as long as the page holds this lock. */
const PAGE_LOCK = "quorvel-page:";

/** In a browser the application also opens without a network. The desktop has its files, and development has no worker. */
export function registerServiceWorker(): void {
  const isServed = typeof window !== "undefined" && /^https?:$/.test(location.protocol);
  if (!isServed || window.quorvelDesktop || !("serviceWorker" in navigator) || import.meta.env.DEV) return;
  holdBuild();
  const register = () => {
    navigator.serviceWorker.register("/service-worker.js", { scope: "/" }).catch(() => {
      // Then the application needs the network, as it did before.
    });
  };
  if (document.readyState === "complete") register();
  else window.addEventListener("load", register, { once: true });
}

function holdBuild(): void {
  const script = document.querySelector<HTMLScriptElement>('script[type="module"][src]');
  if (!script) return;
  const name = PAGE_LOCK + new URL(script.src).pathname;
  navigator.locks
    ?.request(name, { mode: "shared" }, () => new Promise(() => {}))
    .catch(() => {
      // Without the lock the files last until the next build is there.
    });
}
