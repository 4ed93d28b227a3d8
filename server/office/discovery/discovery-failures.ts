import { Failure } from '../../lib/failure.ts'

export const OFFICE_DISCOVERY_BYTES = 1_048_576

/** `cause` is for whoever looks after this server: what the editor does, as in "answers with status 404". */
export function discoveryInvalid(cause = 'gives no discovery data that Tavro understands'): Failure {
  return told(
    new Failure(502, 'OFFICE_DISCOVERY_INVALID', 'The document editor returned unsupported discovery data.'),
    cause,
  )
}

export function editorUnavailable(cause?: string): Failure {
  const words = 'The document editor could not be reached securely. Try again later.'
  return told(new Failure(503, 'OFFICE_EDITOR_UNAVAILABLE', words), cause)
}

function told(failure: Failure, cause?: string): Failure {
  if (cause) failure.logMessage = `Documents cannot be opened: the editor ${cause}.`
  return failure
}
