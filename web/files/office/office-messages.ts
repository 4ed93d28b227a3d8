import { isNonEmptyString, isObject } from '../../../shared/lib/json.ts'

/** What the editor tells the page of itself. */
export type OfficeMessage = 'frame' | 'failed' | 'ready' | 'close' | 'save-as' | SaveResult

interface SaveResult {
  kind: 'save-result'
  success: boolean
  /** Empty when the editor did not say under which name. */
  name: string
}

const LONGEST_MESSAGE = 65_536
const LONGEST_NAME = 1024

const STATUS: Record<string, OfficeMessage> = {
  Initialized: 'frame',
  Frame_Ready: 'frame',
  Failed: 'failed',
  Document_Loaded: 'ready',
}

/** Anybody can send messages to the page: only those of the editor in the frame count, and of them what is known. */
export function parseOfficeMessage(
  { source, origin, data }: Pick<MessageEvent<unknown>, 'source' | 'origin' | 'data'>,
  frame: Window | null | undefined,
  editorOrigin: string,
): OfficeMessage | undefined {
  if (!frame || source !== frame || origin !== editorOrigin || !isNonEmptyString(data, LONGEST_MESSAGE))
    return undefined
  const message = parsed(data)
  if (!isObject(message)) return undefined
  const values = isObject(message.Values) ? message.Values : undefined
  switch (message.MessageId) {
    case 'UI_Close':
      return 'close'
    case 'UI_SaveAs':
      return 'save-as'
    case 'Action_Save_Resp':
      return values && saveResult(values)
    case 'App_LoadingStatus':
      return values && loadingStatus(values)
    default:
      return undefined
  }
}

/** What the page tells the editor. */
export function hostMessage(id: 'Host_PostmessageReady' | 'Action_SaveAs', values: object = {}): string {
  return JSON.stringify({ MessageId: id, SendTime: Date.now(), Values: values })
}

function parsed(data: string): unknown {
  try {
    return JSON.parse(data)
  } catch {
    return undefined
  }
}

function saveResult({ success, fileName }: Record<string, unknown>): SaveResult | undefined {
  if (typeof success !== 'boolean') return undefined
  return { kind: 'save-result', success, name: isNonEmptyString(fileName) ? fileName.slice(0, LONGEST_NAME) : '' }
}

function loadingStatus({ Status: status, DocumentLoadedTime: loaded }: Record<string, unknown>) {
  if (status === undefined) return typeof loaded === 'number' && loaded > 0 ? 'ready' : undefined
  return typeof status === 'string' && Object.hasOwn(STATUS, status) ? STATUS[status] : undefined
}
