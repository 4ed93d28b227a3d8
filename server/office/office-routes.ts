/*
 * Defines the two endpoints through which the page asks for editor options and launches an editor,
 * both delegating to the launcher. The shared guard answers with a 503 failure while there is no
 * launcher, so the handlers can use `launcher!`.
 */
import { body, csrf, originCheck } from '../http/guards.ts'
import { get, post, type Route } from '../http/route.ts'
import { Failure } from '../lib/failure.ts'
import type { Launcher } from './launcher.ts'

const MAX_LAUNCH_BYTES = 8192

/** Also needed if there is no document editor, since the page calls them anyway. */
export function officeRoutes(launcher?: Launcher): Route[] {
  const requiresEditor = () => {
    if (!launcher)
      throw new Failure(503, 'OFFICE_EDITOR_UNAVAILABLE', 'An editor and recovery storage must be configured first.')
  }
  return [
    get('api/office-options', [requiresEditor], ({ query, connection }) => {
      // Strips both connection parameters, so that the launcher gets only the remaining ones.
      const { connectionId, connectionVersion, ...input } = Object.fromEntries(query)
      return launcher!.officeOptions(connection, input)
    }),
    post(
      'api/office-launch',
      [originCheck, csrf('Reload before opening the editor.'), requiresEditor, body(MAX_LAUNCH_BYTES)],
      ({ session, connection, body }) => launcher!.launchOffice(session, connection, body),
    ),
  ]
}
