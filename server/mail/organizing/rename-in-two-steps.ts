import { randomUUID } from 'node:crypto'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { methodOutcome, postMethods } from '../../jmap/method-call.ts'
import {
  updateObject,
  type WriteFailures,
  type WriteResult,
  type WriteTarget,
  writeFailure,
} from '../../jmap/object-write.ts'
import { objectIn, outcomeOf } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

const MAX_ATTEMPTS = 3
/** How often other changes to the folders may prevent it. */
const MAX_CHANGES = 20
/** Leaves room for the rest of the temporary name, since mail servers allow 255 bytes. */
const MAX_PREFIX_LENGTH = 60

interface Renaming {
  id: string
  from: string
  to: string
}

/**
 * Renames a folder if only the case of its name changes. Some mail servers then find the folder itself under the new
 * name and reject it as taken. So the folder first gets a temporary name, within the same request.
 */
export async function renameInTwoSteps(
  mail: ReadOnlyJmap,
  target: WriteTarget,
  { id, from, to }: Renaming,
  failures: WriteFailures,
): Promise<WriteResult> {
  const temporaryName = `${from.slice(0, MAX_PREFIX_LENGTH).toWellFormed()} ${randomUUID().slice(0, 8)}`
  try {
    let { state } = target
    for (let attempts = 0; state !== undefined && attempts < MAX_CHANGES; attempts++) {
      const renamed = await renameTwice(mail, { ...target, state }, { id, from: temporaryName, to }, failures)
      if (renamed) return renamed
      state = await target.basis?.reread?.()
    }
    throw failures.changed()
  } catch (error) {
    await restoreName(mail, target, { id, from: temporaryName, to: from }, failures)
    throw error
  }
}

/** Returns undefined if the folders have changed since `state`. Nothing was written then. */
async function renameTwice(
  { connection }: ReadOnlyJmap,
  { using, accountId, state }: WriteTarget,
  { id, from: temporaryName, to }: Renaming,
  failures: WriteFailures,
): Promise<WriteResult | undefined> {
  const renameTo = (name: string): JsonObject => ({ accountId, update: { [id]: { name } } })
  const responses = await postMethods(connection, using, [
    ['Mailbox/set', { ...renameTo(temporaryName), ifInState: state }, 'aside'],
    // Without `ifInState`, since the state after the first write isn't known yet.
    ['Mailbox/set', renameTo(to), 'write'],
  ]).catch((error: unknown) => {
    throw error instanceof Failure && (error.status === 401 || error.status === 429) ? error : failures.noResponse()
  })
  const [firstStep, secondStep] = ['aside', 'write'].map((callId) =>
    methodOutcome(responses, 'Mailbox/set', accountId, callId),
  )
  if (secondStep?.kind === 'response' && outcomeOf(secondStep.args, 'updated', id))
    return { id, state: secondStep.args.newState }
  if (firstStep?.kind === 'error' && firstStep.type === 'stateMismatch') return undefined
  const results = [firstStep, secondStep].flatMap((outcome) => (outcome?.kind === 'response' ? [outcome.args] : []))
  const [error] = results.flatMap((args) => outcomeOf(args, 'notUpdated', id) ?? [])
  throw writeFailure(error, failures)
}

/** Restores the old name if the folder still has the temporary one. */
async function restoreName(
  mail: ReadOnlyJmap,
  target: WriteTarget,
  { id, from, to }: Renaming,
  failures: WriteFailures,
) {
  for (let attempts = 0; attempts < MAX_ATTEMPTS; attempts++) {
    try {
      const response = await mail.call('Mailbox/get', { ids: [id], properties: ['id', 'name'] })
      if (objectIn(response, id)?.name !== from) return
      await updateObject(
        mail.connection,
        { ...target, state: String(response.state), basis: undefined },
        id,
        { name: to },
        failures,
      )
    } catch {
      // The folders have changed or the response was lost. The next read shows the current name.
    }
  }
}
