import type { JmapDiscovery } from './discovery.ts'

/**
 * Keeps a value for each sign-in while it exists. Returns a function that gets the value of a sign-in, and creates it
 * the first time.
 */
export function perSignIn<Value extends object, SignIn extends object = JmapDiscovery>(
  create: () => Value,
): (signIn: SignIn) => Value {
  const values = new WeakMap<SignIn, Value>()
  return (signIn) => {
    const value = values.get(signIn) ?? create()
    values.set(signIn, value)
    return value
  }
}

/** By sign-in, the first sign-in of the same user. */
const firstSignIns = new WeakMap<object, object>()

/** Call this with all sign-ins of a user, so that `perUser` values are shared between them. */
export function linkSignIns([first, ...others]: object[]): void {
  if (first) for (const signIn of others) firstSignIns.set(signIn, userOf(first))
}

/** Returns the same object for all sign-ins of a user. */
export function userOf(signIn: object): object {
  return firstSignIns.get(signIn) ?? signIn
}

/**
 * Like `perSignIn`, but shared by all sign-ins of a user. Use it for large values: a user may have a hundred sign-ins.
 */
export function perUser<Value extends object>(create: () => Value): (signIn: JmapDiscovery) => Value {
  const getValue = perSignIn<Value, object>(create)
  return (signIn) => getValue(userOf(signIn))
}
