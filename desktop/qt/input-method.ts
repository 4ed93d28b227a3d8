/**
 * Returns the environment variables for typing with Fcitx. The bundled Qt has no plugin for it, but one for IBus, and
 * Fcitx offers the service that IBus has for sandboxed applications.
 */
export function inputMethodVariables({ QT_IM_MODULE = '' }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return QT_IM_MODULE.startsWith('fcitx') ? { QT_IM_MODULE: 'ibus', IBUS_USE_PORTAL: '1' } : {}
}
