/*
 * Installs the permission rules on fake sessions and reads back which permissions each one admits.
 * A fake keeps the two rules it is given and asks both about a short list of names, so a request
 * and a check that disagree fail the test. One case has two sessions, the other a single one for
 * both windows.
 */
import { expect, test } from 'vitest';
import type { PageSession, PermissionRule } from '#shell';
import { installDesktopPermissionHandlers } from './permissions';

/** A session that answers as its two rules do; they always have to agree. */
function fakeSession() {
  const rules: PermissionRule[] = [];
  const session: PageSession = {
    setPermissionRequestRule: (rule) => (rules[0] = rule),
    setPermissionCheckRule: (rule) => (rules[1] = rule),
  };
  const admitted = () =>
    ['media', 'midi', 'midiSysex', 'notifications', 'geolocation'].filter((permission) => {
      const answers = rules.map((rule) => rule(permission));
      // A session that got no rules would give two undefined answers, which pass as equal; the
      // length catches that.
      expect(answers).toHaveLength(2);
      expect(answers[0]).toBe(answers[1]);
      return answers[0];
    });
  return { session, admitted };
}

test('the main window may use devices and controllers, the output stage devices only', () => {
  const [main, stage] = [fakeSession(), fakeSession()];
  installDesktopPermissionHandlers({ default: main.session, fromPartition: () => stage.session });
  expect(main.admitted()).toEqual(['media', 'midi', 'midiSysex']);
  expect(stage.admitted()).toEqual(['media']);
});

test('a stage that shares the main window’s session takes nothing away from it', () => {
  const main = fakeSession();
  installDesktopPermissionHandlers({ default: main.session, fromPartition: () => main.session });
  expect(main.admitted()).toEqual(['media', 'midi', 'midiSysex']);
});
