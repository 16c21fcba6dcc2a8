/*
 * Turns console calls and uncaught exceptions, which DevTools reports as two different events,
 * into one kind of message.
 */
import type { ConsoleMessage } from '../../contract';
import type { DevToolsSession } from '../browser/devToolsConnection';

/**
 * Types that aren't listed, such as `log`, become `info` below.
 */
const LEVELS: Readonly<Record<string, ConsoleMessage['level']>> = {
  debug: 'debug',
  verbose: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};

/** Hears what a page and its scripts' failures write to its console. */
export function followConsole(session: DevToolsSession, hear: (message: ConsoleMessage) => void): void {
  session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    const [place] = stackTrace?.callFrames ?? [];
    // Objects bring a description, whereas a string has only its value.
    hear({
      level: LEVELS[type] ?? 'info',
      message: args.map(({ value, description }) => String(description ?? value)).join(' '),
      lineNumber: place?.lineNumber ?? 0,
      sourceId: place?.url ?? '',
    });
  });
  session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    const { text, exception, lineNumber, url } = exceptionDetails;
    hear({ level: 'error', message: exception?.description ?? text, lineNumber, sourceId: url ?? '' });
  });
}
