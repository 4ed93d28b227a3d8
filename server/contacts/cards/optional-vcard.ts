import { awaitLater } from '../../jmap/batched-reads.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import type { ReadCall } from '../../jmap/read-call.ts'
import { Failure } from '../../lib/failure.ts'

/** The error code if the mail server rejects the arguments of a call. */
export const INVALID_ARGUMENTS = 'CONTACTS_NOT_UNDERSTOOD'

const vcardSupport = perSignIn(() => ({ isMissing: false }))

/** Some mail servers, such as Cyrus, reject calls that request the `vCard` of cards. For these it is left out. */
export function withOptionalVcard({ session }: JmapConnection, call: ReadCall): ReadCall {
  const support = vcardSupport(session)
  return (method, args = {}) => {
    const { properties } = args
    if (!Array.isArray(properties) || !properties.includes('vCard')) return call(method, args)
    const argsWithoutVcard = { ...args, properties: properties.filter((name) => name !== 'vCard') }
    if (support.isMissing) return call(method, argsWithoutVcard)
    const retryWithoutVcard = async (error: unknown) => {
      if (!(error instanceof Failure) || error.code !== INVALID_ARGUMENTS) throw error
      const response = await call(method, argsWithoutVcard)
      support.isMissing = true
      return response
    }
    return awaitLater(call(method, args).catch(retryWithoutVcard))
  }
}
