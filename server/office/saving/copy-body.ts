import type { FileStaging } from '../../files/staging/file-staging.ts'
import type { Scope } from '../../vault/scope-files.ts'
import type { OfficeBody } from './office-body.ts'

/** Copies received contents into a new staged upload. Deletes the upload if that fails. */
export async function copyBody(
  staging: FileStaging,
  scope: Scope,
  id: string,
  body: Pick<OfficeBody, 'read'>,
): Promise<void> {
  try {
    let offset = 0
    for await (const chunk of body.read()) {
      await staging.append(scope, id, offset, chunk)
      offset += chunk.length
    }
  } catch (error) {
    await staging.discard(scope, id).catch(() => {})
    throw error
  }
}
