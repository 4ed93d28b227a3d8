import { Failure } from '../../jmap/failure.ts'

export const OFFICE_DISCOVERY_BYTES = 1_048_576

export function discoveryInvalid(): Failure {
  return new Failure(502, 'OFFICE_DISCOVERY_INVALID', 'The document editor returned unsupported discovery data.')
}

export function editorUnavailable(): Failure {
  return new Failure(
    503,
    'OFFICE_EDITOR_UNAVAILABLE',
    'The document editor could not be reached securely. Try again later.',
  )
}
