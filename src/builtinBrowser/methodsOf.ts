type Method<Work> = Work extends (self: never, ...rest: infer Rest) => infer Result
  ? (...rest: Rest) => Result
  : never;

type MethodsOf<Modules> = Modules extends [infer First, ...infer Others]
  ? { [Name in keyof First]: Method<First[Name]> } & MethodsOf<Others>
  : unknown;

/**
 * The base of a class that is too large for one file: every function that the modules export is a
 * method of the class and gets the object as its first argument. Such a module exports nothing else.
 */
export function methodsOf<const Modules extends object[]>(
  ...modules: Modules
): new () => MethodsOf<Modules> {
  class Methods {}
  for (const [name, work] of modules.flatMap((module) => Object.entries(module))) {
    Object.defineProperty(Methods.prototype, name, {
      configurable: true,
      writable: true,
      value(...rest: unknown[]) {
        return work(this, ...rest);
      },
    });
  }
  return Methods as new () => MethodsOf<Modules>;
}
