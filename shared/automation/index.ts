export * from './automatableControls';
export * from './automationCommand';
export * from './automationValue';
export * from './midiMappings';
export * from './oscQueryNamespace';
export * from './parameterAutomationConfig';
export * from './performerAutomationCommand';
export * from './performerEndpoints';
