import { useEffect } from 'react';
import type { ControlsStore } from '../state/controlsStore';
import { connectParameterAutomation } from './connectParameterAutomation';
import { createMidiAdapter as createBrowserMidiAdapter } from './midi/createMidiAdapter';

/** Lets OSC and MIDI play this page's controls for as long as it is mounted; only the main window's page can. */
export function ParameterAutomationBridge({
  controlsStore,
  createMidiAdapter = createBrowserMidiAdapter,
}: {
  controlsStore: ControlsStore;
  createMidiAdapter?: typeof createBrowserMidiAdapter;
}): null {
  useEffect(() => {
    const operations = globalThis.desktopApi?.parameterAutomation;
    return operations && connectParameterAutomation({ operations, controlsStore, createMidiAdapter });
  }, [controlsStore, createMidiAdapter]);
  return null;
}
