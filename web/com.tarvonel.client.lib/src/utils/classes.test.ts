/*
 * Checks how classes are put on a package, found again by their dotted name and used to create
 * objects, both native classes and those made from plain members. Packages hang on the global
 * object and create helpers stay registered, so what one test declares is still there for the
 * next; hence the class names differ between tests. Log messages go to a target that is itself
 * declared on a package, and the array that it fills is emptied before each test.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { BaseObject, Event, EventDispatcher } from "#lib/api";
import { AbstractLogTarget } from "#lib/services";
import { type AnyClass, KLOR } from "#lib/utils";

const shapes = KLOR.Package("com.tarvonel.client.test.shapes");
const lines: string[] = [];

class Collector extends AbstractLogTarget {
  override isDefaultTarget = true;

  override log(message: unknown): void {
    lines.push(String(message));
  }
}

KLOR.Package("com.tarvonel.client.test").Class("Collector", Collector);
KLOR.getLoggingService().setTargetSettings({
  targets: { collector: { "class-name": "com.tarvonel.client.test.Collector" } },
});

beforeEach(() => void lines.splice(0));

describe("packages", () => {
  it("are the same node for the same name, with all that was declared on them", () => {
    shapes.Class("Circle", class Circle extends BaseObject {});
    expect(KLOR.Package("com.tarvonel.client.test.shapes")).toBe(shapes);
    expect(new (KLOR.getClass("com.tarvonel.client.test.shapes.Circle") as typeof BaseObject)().getClassName()).toBe(
      "Circle",
    );
  });

  it("say in the log which class is missing, unless asked to be silent", () => {
    expect(KLOR.getClass("com.tarvonel.client.nowhere.Thing", true)).toBeUndefined();
    expect(lines).toEqual([]);
    expect(KLOR.getClass("com.tarvonel.client.test.shapes.Square")).toBeUndefined();
    // Here the package itself is absent, so reading "Thing" from undefined throws. For Square the
    // package exists, and a missing last part only gives undefined and a log line.
    expect(() => KLOR.getClass("com.tarvonel.client.nowhere.Thing")).toThrow();
    expect(lines[0]).toBe("Cannot find definition for class : com.tarvonel.client.test.shapes.Square");
    expect(lines[1]).toContain("Error while resolving class <com.tarvonel.client.nowhere.Thing> :");
  });
});

describe("create", () => {
  it("hands all arguments to the constructor and passes on what it throws", () => {
    const sum = vi.fn();
    shapes.Class(
      "Recorder",
      class {
        constructor(...args: unknown[]) {
          sum(...args);
          if (args.length === 0) throw new Error("empty");
        }
      },
    );
    KLOR.create("com.tarvonel.client.test.shapes.Recorder", 1, 2, 3, 4, 5);
    expect(sum).toHaveBeenCalledWith(1, 2, 3, 4, 5);
    expect(() => KLOR.create("com.tarvonel.client.test.shapes.Recorder")).toThrow("empty");
    // There is one line only: the class is found, so getClass logs nothing, and create alone
    // reports the constructor's error before throwing it again.
    expect(lines).toEqual(["Error while creating class <com.tarvonel.client.test.shapes.Recorder > : Error: empty"]);
  });

  it("asks the first helper that knows the name before the classes", () => {
    shapes.Class("Button", class {});
    const name = "com.tarvonel.client.test.shapes.Button";
    // Both helpers claim the name, and the one registered first wins. They claim this exact name
    // only, so they don't affect later tests.
    for (const world of ["first", "second"]) {
      KLOR.registerCreateHelper({ canCreate: (asked) => asked === name, doCreate: (_name, size) => ({ world, size }) });
    }
    expect(KLOR.create(name, 7)).toEqual({ world: "first", size: 7 });
  });
});

describe("classes of plain members", () => {
  // The cast hides the declared signatures but keeps `shapes` as the receiver, which declareClass
  // needs as its `this`.
  const declare = (...description: unknown[]) =>
    (shapes.Class as (...all: unknown[]) => AnyClass)(...description) as never as new (
      ...args: unknown[]
    ) => Record<string, (...args: unknown[]) => unknown>;

  const Base = declare(
    "Base",
    {
      __constructor(this: { size: unknown }, size: unknown) {
        this.size = size;
      },
      area: (factor: number) => factor,
    },
    { unit: "mm" },
  );
  const Middle = declare("Middle", Base, {
    area(this: { __base: (n: number) => number }, factor: number) {
      return 10 * this.__base(factor);
    },
  });
  const Top = declare("Top", Middle, {
    area(this: { __base: (n: number) => number }, factor: number) {
      return this.__base(factor) + this.__base(factor + 1);
    },
  });

  it("reach each replaced operation through __base, through several levels", () => {
    expect(new Top(3)).toMatchObject({ size: 3 });
    // Top calls Middle with 1 and 2, which gives 10 * 1 + 10 * 2 = 30. `__base` has to mean Base's
    // area while Middle's runs, and Middle's again when Top makes its second call.
    expect(new Top().area!(1)).toBe(30);
  });

  it("keep their own copy of static values", () => {
    Object.assign(Base, { unit: "cm" });
    // The spread takes own properties only, so it shows that Top holds its own copy of `unit`,
    // made when it was declared and before Base changed to "cm".
    expect({ ...Top }).toMatchObject({ unit: "mm", __className: "Top" });
  });

  it("may declare names that a native class computes, before it has what it needs for that", () => {
    class View extends BaseObject {
      #title?: string = "Parts";

      get title(): string {
        // Reading a private field throws on an object that lacks it, such as the prototype, so
        // declaring `title` must not evaluate this getter there.
        return this.#title!;
      }
    }
    const Own = declare("Own", shapes.Class("View", View), { title: null, length: 3 });
    expect(new Own()).toMatchObject({ title: "Parts", length: 3 });
  });

  it("need the base that they name", () => {
    // Nothing stands under this name, so the base is undefined, and declaring must fail instead of
    // building a class without a base.
    const base = (shapes as { Bsae?: AnyClass }).Bsae;
    expect(() => declare("Lost", base, {}, { unit: "mm" })).toThrow("com.tarvonel.client.test.shapes.Lost");
  });

  it("build on native classes, with the arguments that they choose", () => {
    const Ready = declare("Ready", Event, {
      __constructor(this: { __base: (...args: unknown[]) => void; late: boolean }, target: object) {
        this.__base("READY", target);
        this.late = true;
      },
    });
    const target = {};
    const event = new Ready(target);
    expect(event).toBeInstanceOf(Event);
    expect(event).toMatchObject({ type: "READY", target, late: true });
    class Card extends BaseObject {
      /**
       * Only Card's own constructor can put this private field on an object, so `show` works only
       * if that constructor really ran for the Office object.
       */
      readonly #title: string;

      constructor(settings: { title: string }) {
        super();
        this.#title = settings.title;
      }

      show(): string {
        return `${this.#title} ${this.getClassName()}`;
      }
    }
    const Office = declare("Office", Card, {
      __constructor(this: { __base: (settings: object) => void }, settings: { title: string }) {
        settings.title = `${settings.title} of the office`;
        this.__base(settings);
      },
    });
    expect(new Office({ title: "Tasks" }).show!()).toBe("Tasks of the office Office");
    class Step extends BaseObject {
      readonly section: string = "ALL";
      /**
       * This is an own field of each object and would hide a `run` on the prototype. The plain
       * `run` must still win, and reach this one through `__base`.
       */
      readonly run = () => "native";

      constructor(readonly name: string) {
        super();
      }
    }
    const Prices = declare("Prices", Step, {
      section: "PRICES",
      name: "any",
      run(this: { __base: () => string }) {
        return `${this.__base()} and plain`;
      },
    });
    // The declared section replaces the field's initial "ALL", but the name given to the
    // constructor stands against the declared "any".
    expect(new Prices("first")).toMatchObject({ section: "PRICES", name: "first" });
    expect(new Prices("first").run!()).toBe("native and plain");
    const Offers = declare("Offers", Prices, {
      run(this: { __base: () => string }) {
        return `${this.__base()} twice`;
      },
    });
    expect(new Offers("second").run!()).toBe("native and plain twice");
    const Bus = declare("Bus", EventDispatcher, {
      __constructor(this: { __base: () => void }) {
        this.__base();
      },
    });
    const heard = vi.fn();
    const bus = new Bus() as unknown as EventDispatcher;
    bus.bind("READY", heard);
    bus.triggerEvent(event as unknown as Event);
    expect(heard).toHaveBeenCalledWith(event);
  });
});
