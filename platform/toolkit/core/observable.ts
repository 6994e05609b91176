import { BaseObject, reportFailure } from "#lib/api";

/**
 * Called with the arguments of the event, the first of which is usually the component that fires it. Return false to refuse an
 * action.
 */
export type Listener = (...args: never[]) => unknown;

export interface ListenerOptions {
  /** Is removed after its first event. */
  single?: boolean;
  /** Reports only the last event of a burst, this many milliseconds after it. */
  buffer?: number;
  /** Arguments that come before those of the event. */
  args?: unknown[];
  /**
   * "before" calls the listener before the default step of an action, which it may refuse, and "after" calls it after all
   * others.
   */
  order?: "before" | "after";
  /** Marks a listener of the component itself, which stays when `clearListeners` removes those of others. */
  own?: boolean;
}

interface Binding extends ListenerOptions {
  listener: Listener;
  context: unknown;
  timer?: ReturnType<typeof setTimeout>;
}

export type Listeners = Record<string, Listener>;

/** An object that fires events, with any names and arguments. */
export class Observable extends BaseObject {
  readonly #bindings = new Map<string, Binding[]>();
  readonly #bubbling = new Set<string>();
  #isSuspended = false;

  on(event: string, listener: Listener, context?: unknown, options: ListenerOptions = {}): this {
    this.#bindings.set(event, [...this.#of(event), { ...options, listener, context }]);
    return this;
  }

  un(event: string, listener: Listener, context?: unknown): this {
    const isOther = (binding: Binding) =>
      binding.listener !== listener || (context !== undefined && binding.context !== context);
    this.#bindings.set(event, this.#of(event).filter(isOther));
    return this;
  }

  hasListener(event: string): boolean {
    return this.#of(event).length > 0;
  }

  /** Removes the listeners of others; those of the component itself stay. */
  clearListeners(event?: string): void {
    for (const name of event ? [event] : this.#bindings.keys()) {
      this.#bindings.set(
        name,
        this.#of(name).filter(({ own }) => own),
      );
    }
  }

  /** Returns false if a listener has refused. */
  fire(event: string, ...args: unknown[]): boolean {
    return this.fireAction(event, args);
  }

  /** Calls the "before" listeners, then takes the step unless one of them has refused, and then calls all others. */
  fireAction(event: string, args: unknown[], step?: () => unknown): boolean {
    if (this.#isSuspended) return step?.() !== false;
    const bindings = this.#of(event);
    const call = (order?: string) =>
      bindings.filter((each) => each.order === order).map((each) => this.#call(event, each, args));
    if (call("before").includes(false)) return false;
    if (step?.() === false) return false;
    const answers = [...call(undefined), ...call("after")];
    if (this.#bubbling.has(event)) this.#passOn(event, args);
    return !answers.includes(false);
  }

  #passOn(event: string, args: unknown[]): void {
    for (let above = this.__getBubbleTarget(); above; above = above.__getBubbleTarget()) {
      if (!above.#isSuspended) for (const binding of above.#of(event)) above.#call(event, binding, args);
    }
  }

  /** From now on, also fires these events on everything that contains this object. */
  enableBubble(...events: string[]): void {
    for (const event of events) this.#bubbling.add(event);
  }

  /** Fires no events of this object while the given work runs. */
  quietly(work: () => void): void {
    const wasSuspended = this.#isSuspended;
    this.#isSuspended = true;
    try {
      work();
    } finally {
      this.#isSuspended = wasSuspended;
    }
  }

  protected __getBubbleTarget(): Observable | undefined {
    return undefined;
  }

  protected __forgetListeners(): void {
    for (const { timer } of [...this.#bindings.values()].flat()) clearTimeout(timer);
    this.#bindings.clear();
  }

  #of(event: string): Binding[] {
    return this.#bindings.get(event) ?? [];
  }

  /** Reports an error of a listener. The other listeners are still called, and the action continues. */
  #call(event: string, binding: Binding, args: unknown[]): unknown {
    const { listener, context, buffer } = binding;
    const call = () => {
      if (binding.single) {
        this.#bindings.set(
          event,
          this.#of(event).filter((each) => each !== binding),
        );
      }
      try {
        return listener.apply(context ?? this, [...(binding.args ?? []), ...args] as never[]);
      } catch (error) {
        return reportFailure(error);
      }
    };
    if (buffer === undefined) return call();
    clearTimeout(binding.timer);
    binding.timer = setTimeout(call, buffer);
    return undefined;
  }
}
