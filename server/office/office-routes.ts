import { body, csrf, originCheck } from '../http/guards.ts'
import { type Route, get, post } from '../http/route.ts'
import { Failure } from '../lib/failure.ts'
import type { Launcher } from './launch.ts'

const LAUNCH_BYTES = 8192

/** The page asks them also where documents have no editor. */
export function officeRoutes(launcher?: Launcher): Route[] {
  const editor = () => {
    if (!launcher)
      throw new Failure(503, 'OFFICE_EDITOR_UNAVAILABLE', 'An editor and recovery storage must be configured first.')
  }
  return [
    get('api/office-options', [editor], ({ query, mailServer }) => {
      const { connectionId, connectionVersion, ...given } = Object.fromEntries(query)
      return launcher!.officeOptions(mailServer, given)
    }),
    post(
      'api/office-launch',
      [originCheck, csrf('Reload before opening the editor.'), editor, body(LAUNCH_BYTES)],
      ({ session, mailServer, body }) => launcher!.launchOffice(session, mailServer, body),
    ),
  ]
}
