/**
 * Raymarch is the sole method, so the type, the default, the guard and the normaliser all rest on
 * this one entry.
 */
export const VISUALIZATION_METHODS = Object.freeze({ raymarch: 'raymarch' });
export type VisualizationMethod = (typeof VISUALIZATION_METHODS)[keyof typeof VISUALIZATION_METHODS];

export const DEFAULT_VISUALIZATION_METHOD: VisualizationMethod = VISUALIZATION_METHODS.raymarch;

export function isVisualizationMethod(value: unknown): value is VisualizationMethod {
  return value === VISUALIZATION_METHODS.raymarch;
}
export { isVisualizationMethod as isRaymarchVisualization };

/**
 * An unknown or missing value falls back to the default instead of throwing.
 */
export function normalizeVisualizationMethod(value: unknown): VisualizationMethod {
  return isVisualizationMethod(value) ? value : DEFAULT_VISUALIZATION_METHOD;
}
