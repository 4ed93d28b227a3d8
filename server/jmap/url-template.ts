import { Failure } from '../lib/failure.ts'
import type { JmapDiscovery } from './discovery.ts'

/** Fills in a URL template of the session resource. Throws a failure with the message if it has an unknown variable. */
export function fillTemplate(template: string, values: Record<string, string>, errorMessage: string): string {
  return template.replace(/\{([^{}]*)\}/g, (_, name: string) => {
    const value = Object.hasOwn(values, name) ? values[name] : undefined
    if (value === undefined) throw new Failure(502, 'INVALID_ENDPOINT', errorMessage)
    return encodeURIComponent(value.toWellFormed())
  })
}

export function downloadTemplate({ downloadUrl }: JmapDiscovery): string {
  if (downloadUrl) return downloadUrl
  throw new Failure(502, 'DOWNLOAD_UNAVAILABLE', 'This server does not provide a download endpoint.')
}

export interface BlobAddress {
  accountId: string
  blobId: string
  name: string
  type: string
}

export function blobUrl(session: JmapDiscovery, address: BlobAddress): string {
  return fillTemplate(downloadTemplate(session), { ...address }, 'The download template is not supported.')
}
