/*
 * Checks that both Fcitx names switch the window to the IBus variables, while IBus or no setting
 * adds none.
 */
import { expect, test } from 'vitest'
import { inputMethodVariables } from './input-method.ts'

test.each([
  ['fcitx', { QT_IM_MODULE: 'ibus', IBUS_USE_PORTAL: '1' }],
  ['fcitx5', { QT_IM_MODULE: 'ibus', IBUS_USE_PORTAL: '1' }],
  ['ibus', {}],
  [undefined, {}],
])('with the input method %s, the window gets %o', (QT_IM_MODULE, variables) => {
  expect(inputMethodVariables({ QT_IM_MODULE })).toEqual(variables)
})
