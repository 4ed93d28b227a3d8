import { isNonEmptyString, isObject } from '../../../shared/lib/json.ts'

/** A message from the editor to the page. */
export type OfficeMessage = 'frame' | 'failed' | 'ready' | 'close' | 'save-as' | SaveResult

interface SaveResult {
  kind: 'save-result'
  success: boolean
  /** Empty if the editor doesn't report the name. */
  name: string
}

const MAX_MESSAGE_LENGTH = 65_536
const MAX_NAME_LENGTH = 1024

const MESSAGES_BY_STATUS: Record<string, OfficeMessage> = {
  Initialized: 'frame',
  Frame_Ready: 'frame',
  Failed: 'failed',
  Document_Loaded: 'ready',
}

/**
 * Parses a message event. Returns undefined for unknown messages, and for those that don't come from the editor in the
 * iframe.
 */
export function parseOfficeMessage(
  { source, origin, data }: Pick<MessageEvent<unknown>, 'source' | 'origin' | 'data'>,
  frame: Window | null | undefined,
  editorOrigin: string,
): OfficeMessage | undefined {
  if (!frame || source !== frame || origin !== editorOrigin || !isNonEmptyString(data, MAX_MESSAGE_LENGTH))
    return undefined
  const message = parseJson(data)
  if (!isObject(message)) return undefined
  const values = isObject(message.Values) ? message.Values : undefined
  switch (message.MessageId) {
    case 'UI_Close':
      return 'close'
    case 'UI_SaveAs':
      return 'save-as'
    case 'Action_Save_Resp':
      return values && parseSaveResult(values)
    case 'App_LoadingStatus':
      return values && parseLoadingStatus(values)
    default:
      return undefined
  }
}

/** Creates a message from the page to the editor. */
export function hostMessage(id: 'Host_PostmessageReady' | 'Action_SaveAs', values: object = {}): string {
  return JSON.stringify({ MessageId: id, SendTime: Date.now(), Values: values })
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

function parseSaveResult({ success, fileName }: Record<string, unknown>): SaveResult | undefined {
  if (typeof success !== 'boolean') return undefined
  return { kind: 'save-result', success, name: isNonEmptyString(fileName) ? fileName.slice(0, MAX_NAME_LENGTH) : '' }
}

function parseLoadingStatus({ Status: status, DocumentLoadedTime: loaded }: Record<string, unknown>) {
  if (status === undefined) return typeof loaded === 'number' && loaded > 0 ? 'ready' : undefined
  return typeof status === 'string' && Object.hasOwn(MESSAGES_BY_STATUS, status)
    ? MESSAGES_BY_STATUS[status]
    : undefined
}
