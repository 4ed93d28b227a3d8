import type { JmapConnection } from '../../jmap/connection.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import type { ReadCall } from '../../jmap/read-call.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'

/** The code of a call that the mail server does not understand. */
export const NOT_UNDERSTOOD = 'CONTACTS_NOT_UNDERSTOOD'

const support = perSignIn(() => ({ isMissing: false }))

/** Some mail servers, such as Cyrus, refuse to be asked for the `vCard` of a card: there it is left out. */
export function withOptionalVcard({ session }: JmapConnection, call: ReadCall): ReadCall {
  const vCard = support(session)
  return (method, args = {}) => {
    const { properties } = args
    if (!Array.isArray(properties) || !properties.includes('vCard')) return call(method, args)
    const plain = { ...args, properties: properties.filter((name) => name !== 'vCard') }
    if (vCard.isMissing) return call(method, plain)
    const withoutIt = async (error: unknown) => {
      if (!(error instanceof Failure) || error.code !== NOT_UNDERSTOOD) throw error
      const answer = await call(method, plain)
      vCard.isMissing = true
      return answer
    }
    return awaitLater(call(method, args).catch(withoutIt))
  }
}
