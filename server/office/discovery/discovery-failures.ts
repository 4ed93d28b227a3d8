import { Failure } from '../../lib/failure.ts'

export const OFFICE_DISCOVERY_BYTES = 1_048_576

/** `cause` is logged for the operator. It describes what the editor does, for example "responds with status 404". */
export function discoveryInvalid(cause = 'returns discovery data that Tavro does not understand'): Failure {
  return withLogMessage(
    new Failure(502, 'OFFICE_DISCOVERY_INVALID', 'The document editor returned unsupported discovery data.'),
    cause,
  )
}

export function editorUnavailable(cause?: string): Failure {
  const message = 'The document editor could not be reached securely. Try again later.'
  return withLogMessage(new Failure(503, 'OFFICE_EDITOR_UNAVAILABLE', message), cause)
}

function withLogMessage(failure: Failure, cause?: string): Failure {
  if (cause) failure.logMessage = `Documents cannot be opened: the editor ${cause}.`
  return failure
}
