/*
 * Checks how raw message events turn into the page's own message values. The first table varies
 * the data while window and origin match, and the second keeps valid data while the sender is
 * wrong or gone. The helpers build the JSON text that stands for the editor's side.
 */
import { expect, test } from 'vitest'
import { parseOfficeMessage } from './office-messages.ts'

/**
 * An empty object is enough, since the parser only compares the source by identity.
 */
const frame = {} as Window
const origin = 'https://office.test'
/**
 * JSON.stringify leaves out Values when it is undefined, so message('UI_Close') gives
 * {"MessageId":"UI_Close"}.
 */
const message = (MessageId: string, Values?: unknown) => JSON.stringify({ MessageId, Values })
const status = (Values: unknown) => message('App_LoadingStatus', Values)
const saved = (Values: unknown) => message('Action_Save_Resp', Values)

// A Status that is present decides alone, so 'Other' fails even with a load time of 1. The
// 'toString' status must not find the method that plain objects inherit. The 65,536 added spaces
// are valid JSON padding, so that row fails by length and not by syntax.
test.each([
  [message('UI_Close'), 'close'],
  [message('UI_SaveAs'), 'save-as'],
  [message('toString'), undefined],
  [status({ Status: 'Initialized' }), 'frame'],
  [status({ Status: 'Frame_Ready' }), 'frame'],
  [status({ Status: 'Document_Loaded' }), 'ready'],
  [status({ Status: 'Failed' }), 'failed'],
  [status({ Status: 'toString' }), undefined],
  [status({ Status: 'Other', DocumentLoadedTime: 1 }), undefined],
  [status({ DocumentLoadedTime: 1 }), 'ready'],
  [status({ DocumentLoadedTime: 0 }), undefined],
  [status([]), undefined],
  [status(undefined), undefined],
  [
    saved({ success: true, fileName: 'n'.repeat(2000) }),
    { kind: 'save-result', success: true, name: 'n'.repeat(1024) },
  ],
  [saved({ success: false, fileName: 7 }), { kind: 'save-result', success: false, name: '' }],
  [saved({ success: 'true' }), undefined],
  [`${message('UI_Close')}${' '.repeat(65_536)}`, undefined],
  [`[${message('UI_Close')}]`, undefined],
  ['{', undefined],
  [{ MessageId: 'UI_Close' }, undefined],
])('parses %j as %j', (data, expected) => {
  expect(parseOfficeMessage({ source: frame, origin, data }, frame, origin)).toEqual(expected)
})

// With a closed window, source and expected frame are both null and therefore equal, so only the
// check for a missing frame rejects the message.
test.each([
  ['another window', { source: {} as Window, origin }, frame],
  ['another page in the frame', { source: frame, origin: 'https://evil.test' }, frame],
  ['a closed window', { source: null, origin }, null],
])('ignores a message from %s', (_, event, expected) => {
  expect(parseOfficeMessage({ ...event, data: message('UI_Close') }, expected, origin)).toBeUndefined()
})
